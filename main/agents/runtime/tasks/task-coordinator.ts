/**
 * How agents hand work to each other: the owner of a task delegates it, the worker reports, the owner reviews, and a worker
 * turns to its manager. Each step leaves a message for the other agent, is noted by both, and wakes the other one to read it.
 */
import type { DelegatedTask, EscalationType, TaskSource } from '../../../../window-bridge/agent-tasks.ts'
import { createRecordId } from '../record-id.ts'
import { appendInboxMessage, type InboxMessageType, makeInboxMessage, type NewInboxMessage } from './inbox.ts'
import { createScratchpad } from './scratchpad.ts'
import { type ReviewDecision, type TaskActor, TaskLedger } from './task-ledger.ts'
import { buildCoordinatorTaskMessage, buildManagerEscalationMessage, buildTaskReviewMessage } from './task-messages.ts'
import { buildTaskNotification, parseTaskNotification, type TaskNotification } from './task-notification.ts'

/** An agent, or a sender outside of Tarvio. */
export type TaskParty = { id: string; name: string }

type TaskOptions = {
  task: string
  source: TaskSource
  context?: string
  acceptanceCriteria?: string
  /** Of a task that is assigned again, or was named elsewhere. */
  taskId?: string
  scratchpadPath?: string
  /** What the other agent's run is told to be about. */
  wakeReason?: string
}
export type DelegationOptions = TaskOptions & { escalationType?: EscalationType; inboxType?: InboxMessageType }
export type ExternalTaskOptions = TaskOptions & { from: string; fromName: string; metadata?: Record<string, unknown> }

/**
 * The coordinator acts for one agent: `agentDir` has to belong to whoever is passed as owner,
 * reporter, reviewer or sender, since that is the ledger which gets the agent's own copy of each
 * step.
 */
type Dependencies = {
  /** Of the agent that acts. */
  agentDir: string
  /** Undefined for an agent that is not loaded. */
  getAgentDir: (agentId: string) => string | undefined
  /**
   * Without it nobody is woken, and messages simply stay in the inbox until the recipient's next
   * run.
   */
  wakeAgent?: (agentId: string, reason: string) => void
  now: () => number
}

export class TaskCoordinator {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * A new ledger object for each call, so the coordinator itself holds no task state between
   * steps.
   */
  getLedger(agentDir = this.#dependencies.agentDir): TaskLedger {
    return new TaskLedger({ agentDir, now: this.#dependencies.now })
  }

  /**
   * Writes the message, then both ledgers, then wakes the target.
   */
  delegateTask(owner: TaskParty, target: TaskParty, options: DelegationOptions): { taskId: string; messageId: string } {
    const { task, source, context, acceptanceCriteria, escalationType, inboxType = 'task_delegation' } = options
    // Comes first because it throws for an agent without a folder: no scratchpad, message or
    // ledger entry is left behind then.
    const targetDir = this.requireTargetDir(target.id)
    const isEscalation = source === 'escalation'
    // `||` makes an empty id count as none. A given id is kept, so that a task which is assigned
    // again stays the same task.
    const taskId = options.taskId || this.#createTaskId(isEscalation ? 'escalation' : 'task')
    // An escalation asks for help and gets no shared folder. Other tasks keep the folder that they
    // came with, or get one that is derived from the task id.
    const scratchpadPath = isEscalation ? undefined : (options.scratchpadPath ?? createScratchpad(taskId))
    const assignment = {
      ...partiesOf(owner, target),
      taskId,
      source,
      escalationType,
      scratchpadPath,
      context,
      acceptanceCriteria,
    }
    const content = isEscalation
      ? buildManagerEscalationMessage({
          workerName: owner.name,
          managerName: target.name,
          taskId,
          escalationType: escalationType ?? 'info',
          issue: task,
        })
      : buildCoordinatorTaskMessage({ ...assignment, coordinatorName: owner.name, task })
    // Sent before the ledgers are written, because both entries record the id of this message.
    const messageId = this.#send(targetDir, owner, target, { type: inboxType, content, metadata: assignment })
    for (const ledger of this.#ledgersWith(targetDir)) {
      ledger.createAssignment({ ...assignment, task, lastInboxMessageId: messageId })
    }
    // Last, so that the woken run finds the message and the entries already in place.
    this.#wake(target, options.wakeReason ?? `Task delegated from ${owner.name}`)
    return { taskId, messageId }
  }

  /** The sender keeps no ledger here. */
  ingestExternalTask(
    target: TaskParty,
    options: ExternalTaskOptions,
  ): { taskId: string; messageId: string; scratchpadPath: string } {
    // The steps are those of delegateTask, without the case of an escalation, and the scratchpad
    // path is returned as well.
    const { task, source, context, acceptanceCriteria, metadata } = options
    const sender = { id: options.from, name: options.fromName }
    const targetDir = this.requireTargetDir(target.id)
    const taskId = options.taskId || this.#createTaskId(source === 'a2a' ? 'a2a' : 'task')
    const scratchpadPath = options.scratchpadPath ?? createScratchpad(taskId)
    const assignment = { ...partiesOf(sender, target), taskId, source, scratchpadPath, context, acceptanceCriteria }
    const messageId = this.#send(targetDir, sender, target, {
      type: 'task_delegation',
      content: buildCoordinatorTaskMessage({ ...assignment, coordinatorName: sender.name, task }),
      metadata: { ...assignment, ...metadata },
    })
    // Only the target's ledger is written, and not through #ledgersWith, which would add that of
    // the agent this coordinator acts for.
    this.getLedger(targetDir).createAssignment({ ...assignment, task, metadata, lastInboxMessageId: messageId })
    this.#wake(target, options.wakeReason ?? `External task from ${sender.name}`)
    return { taskId, messageId, scratchpadPath }
  }

  /**
   * The reporter's ledger and the recipient's both take in the status, so that each side sees the
   * same state of the task.
   */
  reportTaskStatus(reporter: TaskParty, recipient: TaskParty, notification: TaskNotification): void {
    const recipientDir = this.requireTargetDir(recipient.id)
    this.#report(recipientDir, reporter, recipient, notification)
    this.#wake(recipient, `Task update from ${reporter.name}`)
  }

  /** A worker hears of its task only while work is left. Who has turned to its manager hears the answer in any case. */
  reviewTask(reviewer: TaskParty, task: DelegatedTask, decision: ReviewDecision, feedback?: string): void {
    const { id: taskId, source, acceptanceCriteria } = task
    // In an escalation the worker is the owner and the manager the assignee. When the manager
    // reviews it, the other party is thus the owner; in all other cases it is the assignee.
    const isAnswer = source === 'escalation' && task.ownerAgentId !== reviewer.id
    const other = isAnswer
      ? { id: task.ownerAgentId, name: task.ownerAgentName }
      : { id: task.assigneeAgentId, name: task.assigneeAgentName }
    const otherDir = this.#dependencies.getAgentDir(other.id)
    // Rejecting or reopening needs somebody who does the work, but a result can still be accepted
    // after its worker is gone.
    if (!otherDir && decision !== 'accept') throw new Error(MISSING_AGENT_TEXT)

    // If the other agent has no folder, the default parameter puts in the agent's own, and just
    // that one ledger is updated.
    for (const ledger of this.#ledgersWith(otherDir)) {
      ledger.reviewTask(taskId, decision, actorOf(reviewer), feedback)
    }
    // An accepted delegation ends here, with the ledgers updated but no message and no wake. An
    // accepted escalation goes on, as its worker waits for the answer.
    if (!otherDir || (decision === 'accept' && !isAnswer)) return
    this.#send(otherDir, reviewer, other, {
      type: 'task_review',
      content: buildTaskReviewMessage({
        reviewerName: reviewer.name,
        taskId,
        decision,
        task: task.task,
        feedback,
        acceptanceCriteria,
      }),
      metadata: { taskId, decision, feedback, acceptanceCriteria },
    })
    this.#wake(other, `Task ${decision} by ${reviewer.name}`)
  }

  /** A report within the text is delivered as such, without the words around it. */
  sendDirectMessage(sender: TaskParty, recipient: TaskParty, text: string): { notification: TaskNotification | null } {
    const recipientDir = this.requireTargetDir(recipient.id)
    const notification = parseTaskNotification(text)
    // A report goes to the ledgers too, and its type counts as an unread task. Plain text is of
    // type `message`, which hasUnreadTasks passes over, and touches no ledger.
    if (notification) this.#report(recipientDir, sender, recipient, notification)
    else this.#send(recipientDir, sender, recipient, { type: 'message', content: text })
    this.#wake(recipient, `Message from ${sender.name}`)
    return { notification }
  }

  requireTargetDir(agentId: string): string {
    const agentDir = this.#dependencies.getAgentDir(agentId)
    if (!agentDir) throw new Error(MISSING_AGENT_TEXT)
    return agentDir
  }

  /**
   * Does not wake the recipient: both callers do so themselves afterwards, each with its own
   * reason.
   */
  #report(recipientDir: string, reporter: TaskParty, recipient: TaskParty, notification: TaskNotification) {
    const content = buildTaskNotification(notification)
    this.#send(recipientDir, reporter, recipient, { type: 'task_status', content, metadata: notification })
    for (const ledger of this.#ledgersWith(recipientDir)) {
      ledger.recordNotification(notification.taskId, notification, actorOf(reporter))
    }
  }

  /** The agent's own and that of the other one, who may be itself. */
  #ledgersWith(otherDir = this.#dependencies.agentDir): TaskLedger[] {
    // The set drops the second path when an agent deals with itself, so that no step is recorded
    // twice in the same ledger.
    return [...new Set([this.#dependencies.agentDir, otherDir])].map((agentDir) => this.getLedger(agentDir))
  }

  /**
   * Gives back the id of the stored message, which the ledger entry of a new assignment refers to.
   */
  #send(
    agentDir: string,
    from: TaskParty,
    to: TaskParty,
    message: Pick<NewInboxMessage, 'type' | 'content' | 'metadata'>,
  ): string {
    const parties = { from: from.id, fromName: from.name, to: to.id }
    const { id, ...rest } = makeInboxMessage({ ...parties, ...message }, this.#dependencies.now())
    appendInboxMessage(agentDir, { id, ...rest })
    return id
  }

  #wake(agent: TaskParty, reason: string) {
    this.#dependencies.wakeAgent?.(agent.id, reason)
  }

  #createTaskId(prefix: string) {
    return createRecordId(prefix, this.#dependencies.now())
  }
}

/**
 * For the user of either check, in requireTargetDir and in reviewTask, a missing agent reads the
 * same.
 */
const MISSING_AGENT_TEXT = 'Could not find agent directory'

function partiesOf(owner: TaskParty, assignee: TaskParty) {
  return {
    ownerAgentId: owner.id,
    ownerAgentName: owner.name,
    assigneeAgentId: assignee.id,
    assigneeAgentName: assignee.name,
  }
}

/**
 * The ledger notes who took a step under these field names; listToldOwners in AgentTasks later
 * looks for its own agent by `actorId`.
 */
function actorOf({ id, name }: TaskParty): TaskActor {
  return { actorId: id, actorName: name }
}
