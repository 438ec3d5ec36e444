/** What one agent does with the tasks that it has handed out or was given. */
import type {
  DelegatedTask,
  DelegatedTaskStatus,
  EscalationType,
  TaskEvent,
  TaskSource,
} from '../../../../window-bridge/agent-tasks.ts'
import { withoutLineBreaks } from '../../../../window-bridge/one-line.ts'
import { cutText } from '../../../cut-text.ts'
import { FileMemo } from '../../../files/file-memo.ts'
import { toLocalDay } from '../../../local-day.ts'
import { quoted } from '../../../model-text/quoted.ts'
import { listUnreadInbox, markInboxRead } from './inbox.ts'
import { TaskCoordinator, type TaskParty } from './task-coordinator.ts'
import { locateTaskLedger, type ReviewDecision } from './task-ledger.ts'
import type { TaskNotification } from './task-notification.ts'

const TASKS_IN_PROMPT = 8
const SHOWN_OF_TASK = 140
const SHOWN_OF_RESULT = 500
/** Ids and summaries come from others, and too long a prompt would end each run. */
const MAX_LINE_LENGTH = 3_000
const USUAL_TASKS = 50
/** Also who waits for the next day's budget, for workers that do so too. What lies there longer was forgotten. */
const MAX_WAIT_MS = 3 * 24 * 60 * 60_000
/** Who waits for somebody that was deleted would wait for ever. */
const GONE = 'this agent was deleted, and does nothing more for the task'
const UNFINISHED: DelegatedTaskStatus[] = ['delegated', 'in_progress', 'rejected', 'reopened']
const UNREPORTED = 'Its run has ended without a report. Judge by its last answer whether this is done.'
const GIVEN_BACK = 'This agent was stopped.'

type NewDelegation = {
  task: string
  source: TaskSource
  context?: string
  acceptanceCriteria?: string
  taskId?: string
  escalationType?: EscalationType
}

type Dependencies = {
  /** Its record, in which the user may change the name. */
  agent: Readonly<TaskParty>
  agentDir: string
  getAgentDir: (agentId: string) => string | undefined
  getAgentName: (agentId: string) => string | undefined
  isAtRest: (agentId: string) => boolean
  wakeAgent: (agentId: string, reason: string) => void
  now: () => number
}

export class AgentTasks {
  readonly #agent: Readonly<TaskParty>
  readonly #agentDir: string
  readonly #getAgentDir: Dependencies['getAgentDir']
  readonly #getAgentName: Dependencies['getAgentName']
  readonly #isAtRest: Dependencies['isAtRest']
  readonly #coordinator: TaskCoordinator
  readonly #now: () => number
  readonly #latest: FileMemo<DelegatedTask[]>

  constructor({ agent, ...dependencies }: Dependencies) {
    this.#agent = agent
    this.#agentDir = dependencies.agentDir
    this.#getAgentDir = dependencies.getAgentDir
    this.#getAgentName = dependencies.getAgentName
    this.#isAtRest = dependencies.isAtRest
    this.#now = dependencies.now
    this.#coordinator = new TaskCoordinator(dependencies)
    this.#latest = new FileMemo(locateTaskLedger(dependencies.agentDir), () =>
      this.#coordinator.getLedger().list(USUAL_TASKS),
    )
  }

  getTaskRouter(): TaskCoordinator {
    return this.#coordinator
  }

  /** With the names that the agents have now. */
  getTaskLedgerEntries(limit = USUAL_TASKS): DelegatedTask[] {
    const tasks = limit > USUAL_TASKS ? this.#coordinator.getLedger().list(limit) : this.#latest.value.slice(0, limit)
    return tasks.map((task) => ({
      ...task,
      ownerAgentName: this.#getAgentName(task.ownerAgentId) ?? task.ownerAgentName,
      assigneeAgentName: this.#getAgentName(task.assigneeAgentId) ?? task.assigneeAgentName,
    }))
  }

  delegateTaskToAgent(target: TaskParty, delegation: NewDelegation): { taskId: string } {
    const isEscalation = delegation.source === 'escalation'
    const { taskId } = this.#coordinator.delegateTask(this.#agent, target, {
      ...delegation,
      inboxType: isEscalation ? 'manager_escalation' : 'task_delegation',
      wakeReason: `${isEscalation ? 'Escalation' : 'Task delegated'} from ${this.#agent.name}`,
    })
    return { taskId }
  }

  sendTaskStatusToAgent(recipient: TaskParty, notification: TaskNotification): void {
    this.#coordinator.reportTaskStatus(this.#agent, recipient, notification)
  }

  reviewDelegatedTask(
    taskId: string,
    decision: ReviewDecision,
    feedback?: string,
  ): { success: true } | { success: false; error: string } {
    const task = this.#coordinator.getLedger().get(taskId)
    if (!task) return { success: false, error: `Task "${taskId}" not found` }
    this.#coordinator.reviewTask(this.#agent, task, decision, feedback)
    return { success: true }
  }

  /** Whether another agent waits for what becomes of a task, or for help. */
  hasTaskToReport(): boolean {
    return this.#listAwaited().length > 0
  }

  /** Whether another agent has handed this one to the agent, whatever has become of it. */
  isGiven(taskId: string): boolean {
    const task = this.#coordinator.getLedger().get(taskId)
    return task !== undefined && task.source !== 'escalation' && this.#isFromOthers(task)
  }

  /** Why nobody who waits would hear of a report, or null. */
  describeWrongReport(taskId: string, recipient: TaskParty): string | null {
    const awaited = this.#listAwaited()
    const task = this.#coordinator.getLedger().get(taskId)
    const isOwner = task?.ownerAgentId === recipient.id || !this.#getAgentDir(task?.ownerAgentId ?? '')
    if (awaited.length === 0 || (task && this.#isFromOthers(task) && isOwner)) return null
    const tasks = awaited.map(({ id, ownerAgentName }) => `${id} to ${ownerAgentName}`).join(', ')
    return `${recipient.name} has not given you a task "${taskId}". You can report on ${tasks}.`
  }

  /**
   * Many models write their result, a question or a refusal as their last answer and report nothing: whoever waits for it would
   * wait for ever. An agent that waits for others itself has not come to the end of its task yet, nor has one whose next run will
   * read more of it.
   */
  reportLastAnswer(status: 'completed' | 'failed', answer: string, hasRunToCome: boolean): void {
    const unread = hasRunToCome ? this.#listUnreadTaskIds() : new Set()
    const { id } = this.#agent
    const handedOn = this.getTaskLedgerEntries().filter(
      (task) =>
        task.ownerAgentId === id &&
        task.assigneeAgentId !== id &&
        (unread.has(task.id) || (isAwaited(task) && !this.#isAtRest(task.assigneeAgentId))),
    )
    const ended = this.#listAwaited().filter(
      (task) => !unread.has(task.id) && !handedOn.some(({ createdAt }) => createdAt >= task.createdAt),
    )
    this.#endTasks(ended, { status, summary: UNREPORTED, result: answer || 'It said nothing.' })
  }

  /** Whom the agent has told since then how a task of theirs has ended. */
  listToldOwners(since = 0): string[] {
    const isEnd = ({ actorId, timestamp, status }: TaskEvent) =>
      actorId === this.#agent.id && timestamp >= since && ['completed', 'failed'].includes(status)
    const told = this.getTaskLedgerEntries().filter((task) => this.#isFromOthers(task) && task.history.some(isEnd))
    return told.map(({ ownerAgentId }) => ownerAgentId)
  }

  /** Of an agent that is stopped or deleted: it does nothing more for those who wait. */
  giveBackTasks(): void {
    const result = 'A part of it may be done.'
    this.#endTasks(this.#listAwaited(), { status: 'failed', summary: GIVEN_BACK, result })
  }

  /** Another one may do them by the time the agent works again, so it no longer finds them in its inbox. */
  #endTasks(tasks: DelegatedTask[], report: Omit<TaskNotification, 'taskId'>) {
    const letters = listUnreadInbox(this.#agentDir).filter(({ metadata }) =>
      tasks.some(({ id }) => id === metadata?.['taskId']),
    )
    const letterIds = letters.map(({ id }) => id)
    if (letterIds.length > 0) markInboxRead(this.#agentDir, letterIds)
    for (const { id: taskId, ownerAgentId: id, ownerAgentName: name } of tasks) {
      this.sendTaskStatusToAgent({ id, name }, { taskId, ...report })
    }
  }

  /** Those of which the next run will read news. */
  #listUnreadTaskIds(): Set<unknown> {
    return new Set(listUnreadInbox(this.#agentDir).map(({ metadata }) => metadata?.['taskId']))
  }

  #listAwaited(): DelegatedTask[] {
    return this.getTaskLedgerEntries().filter((task) => this.#isExpected(task))
  }

  /** Another agent waits for its result. */
  #isExpected(task: DelegatedTask): boolean {
    const isRecent = this.#now() - task.updatedAt < MAX_WAIT_MS
    return isRecent && this.#isFromOthers(task) && isAwaited(task) && this.#getAgentDir(task.ownerAgentId) !== undefined
  }

  #isFromOthers({ ownerAgentId, assigneeAgentId }: DelegatedTask): boolean {
    return assigneeAgentId === this.#agent.id && ownerAgentId !== this.#agent.id
  }

  /** What a run is about that only reads the inbox: what it was woken with does not say so. */
  describeWork(wake: string): string {
    const unread = this.#listUnreadTaskIds()
    const tasks = this.getTaskLedgerEntries().filter((task) => this.#isExpected(task) || unread.has(task.id))
    return [wake, tasks.map(({ task }) => task).join('; ')].filter(Boolean).join(': ')
  }

  /** The folders of the tasks that changed last. */
  getAccessibleScratchpads(): { taskId: string; path: string }[] {
    return this.getTaskLedgerEntries().flatMap(({ id, scratchpadPath, ownerAgentId, assigneeAgentId }) =>
      scratchpadPath && [ownerAgentId, assigneeAgentId].includes(this.#agent.id)
        ? [{ taskId: id, path: scratchpadPath }]
        : [],
    )
  }

  /** For the agent's prompt. A task that gets a run of its own would be done twice. Empty when there are no tasks. */
  buildTaskLedgerSection(hasRunToCome: (taskId: string) => boolean): string {
    const tasks = this.getTaskLedgerEntries()
      .filter(({ id }) => !hasRunToCome(id))
      .slice(0, TASKS_IN_PROMPT)
    if (tasks.length === 0) return ''
    const reported = this.#listUnreadTaskIds()
    const lines = tasks.map((task) => this.#describe(task, reported.has(task.id)))
    return `\n\n## Task Ledger\n${quoted('tasks', lines.join('\n'))}`
  }

  #describe(task: DelegatedTask, isReported: boolean): string {
    const isOwner = task.ownerAgentId === this.#agent.id
    const isGone =
      isOwner && [...UNFINISHED, 'failed'].includes(task.status) && !this.#getAgentDir(task.assigneeAgentId)
    const line = [
      `- [${task.status}] ${task.id}`,
      `changed: ${toLocalDay(new Date(task.updatedAt))}`,
      isOwner
        ? `assignee: ${task.assigneeAgentName || task.assigneeAgentId}`
        : `owner: ${task.ownerAgentName || task.ownerAgentId || 'external'}`,
      ...(isGone ? [GONE] : []),
      task.source === 'escalation'
        ? `escalation: ${(task.escalationType ?? 'info').toUpperCase()}`
        : `source: ${task.source}`,
      ...(task.scratchpadPath ? [`scratchpad: ${task.scratchpadPath}`] : []),
      ...(this.#isExpected(task) || isReported ? describeAssignment(task) : [cutText(task.task, SHOWN_OF_TASK)]),
      // Who has done the task has nothing to judge.
      ...(task.latestSummary && (isOwner || task.latestSummary !== UNREPORTED)
        ? [`summary: ${task.latestSummary}`]
        : []),
      // The inbox tells it whole, but only once, and the user may ask about it later.
      ...(isOwner && !isReported && task.latestResult
        ? [`result: ${cutText(task.latestResult, SHOWN_OF_RESULT)}`]
        : []),
    ].join(' | ')
    return cutText(withoutLineBreaks(line), MAX_LINE_LENGTH)
  }
}

/** Nobody waits for an answer to mere news. */
function isAwaited({ status, escalationType }: DelegatedTask): boolean {
  return UNFINISHED.includes(status) && escalationType !== 'info'
}

/** Whole: who works on it has its message only in the first run, and who judges it may no longer know its own words. */
function describeAssignment({ task, acceptanceCriteria, context }: DelegatedTask): string[] {
  return [
    task,
    ...(acceptanceCriteria ? [`acceptance criteria: ${acceptanceCriteria}`] : []),
    ...(context ? [`context: ${context}`] : []),
  ]
}
