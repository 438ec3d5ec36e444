/**
 * The tasks that an agent has handed to others, and those handed to it. The owner and the assignee of a task each keep a record
 * of it.
 */
import { join } from 'node:path'
import type { DelegatedTask, DelegatedTaskStatus, TaskEvent } from '../../../../window-bridge/agent-tasks.ts'
import { type Check, isNumber, isRecord, isText, listOf, orAbsent, recordOf } from '../../../../window-bridge/shapes.ts'
import { JsonListFile } from '../../../files/json-list-file.ts'
import { createRecordId } from '../record-id.ts'
import type { TaskNotification } from './task-notification.ts'

/**
 * Taken from TaskEvent under the same field names, so that an actor can be spread straight into an
 * event.
 */
export type TaskActor = Pick<TaskEvent, 'actorId' | 'actorName'>
export type ReviewDecision = 'accept' | 'reject' | 'reopen' | 'cancel'

/** What the owner of a task says of it. */
type Assignment = Pick<
  DelegatedTask,
  | 'ownerAgentId'
  | 'ownerAgentName'
  | 'assigneeAgentId'
  | 'assigneeAgentName'
  | 'source'
  | 'escalationType'
  | 'scratchpadPath'
  | 'task'
  | 'context'
  | 'acceptanceCriteria'
>
export type NewAssignment = Assignment &
  Pick<DelegatedTask, 'metadata' | 'lastInboxMessageId'> & { taskId: string; initialStatus?: DelegatedTaskStatus }

/**
 * Typed as a full record, so a decision added to ReviewDecision does not compile until it has a
 * status here.
 */
const REVIEW_STATUSES: Record<ReviewDecision, DelegatedTaskStatus> = {
  accept: 'accepted',
  reject: 'rejected',
  reopen: 'reopened',
  cancel: 'cancelled',
}

type Dependencies = { agentDir: string; now: () => number }

export class TaskLedger {
  readonly #file: JsonListFile<DelegatedTask>
  readonly #now: () => number

  constructor({ agentDir, now }: Dependencies) {
    this.#file = new JsonListFile(locateTaskLedger(agentDir), isDelegatedTask)
    this.#now = now
  }

  /** What has changed last comes first. */
  list(limit = 50): DelegatedTask[] {
    const tasks = this.#file.read()
    // Sorting comes before the cut, so the limit drops the tasks that have gone longest without a
    // change.
    return tasks.sort((a, b) => b.updatedAt - a.updatedAt).slice(0, limit)
  }

  get(taskId: string): DelegatedTask | undefined {
    return this.#file.read().find(({ id }) => id === taskId)
  }

  /** A task that is assigned again keeps its status, unless a new one is given, and what was reported of it. */
  createAssignment({ taskId, initialStatus, metadata, lastInboxMessageId, ...given }: NewAssignment): DelegatedTask {
    // The event names the owner as the one who acted.
    const { ownerAgentId: actorId, ownerAgentName: actorName, source } = given
    // Assigned again, a task loses what is no longer said of it.
    const assignment: Assignment = { ...NOTHING_SAID, ...given }
    return this.#change(taskId, (known, now) => {
      const task: DelegatedTask = known ?? {
        id: taskId,
        ...assignment,
        status: 'delegated',
        createdAt: now,
        updatedAt: now,
        history: [],
      }
      // Object.assign copies undefined values too, and that is what clears an old context or path
      // on a known task. For a new task it repeats what was just set.
      Object.assign(task, assignment)
      // Unlike the fields in NOTHING_SAID, metadata and the message id survive when they are not
      // given: a task assigned with msg-1 and then again without an id still has msg-1.
      task.metadata = metadata ?? task.metadata
      task.lastInboxMessageId = lastInboxMessageId ?? task.lastInboxMessageId
      // Must come before the event is built, as the event takes its status from the task. A
      // reopened task that is assigned again without initialStatus stays reopened, and its event
      // says so.
      task.status = initialStatus ?? task.status
      return {
        task,
        event: {
          type: 'created',
          actorId,
          actorName,
          status: task.status,
          summary: 'Task assigned',
          metadata: known ? { reassigned: true, source } : { source },
        },
      }
    })
  }

  /** Whoever reports on a task that is not known here counts as its assignee. */
  recordNotification(taskId: string, { taskId: _, ...report }: TaskNotification, actor: TaskActor): DelegatedTask {
    // The id is left out of the report because the rest is spread into the event, and the task
    // already carries the id.
    return this.#change(taskId, (known, now) => {
      const task = known ?? taskOfReport(taskId, actor, now)
      task.status = report.status
      task.latestSummary = report.summary
      task.latestResult = report.result
      // An empty text counts as no evidence and leaves the earlier one standing, hence || and not
      // ??. The event in the history still holds what was reported.
      task.evidence = report.evidence || task.evidence
      return { task, event: { type: 'status_update', ...actor, ...report } }
    })
  }

  /** null when the task is not known here. */
  reviewTask(taskId: string, decision: ReviewDecision, actor: TaskActor, feedback?: string): DelegatedTask | null {
    // Looked up before the update, so that a review of an unknown task does not write to the file.
    if (!this.get(taskId)) return null
    return this.#change(taskId, (known) => {
      // Known for certain: the lookup above found it, and both calls are synchronous, so nothing
      // else in this process runs between them.
      const task = known!
      task.status = REVIEW_STATUSES[decision]
      // A review without feedback clears that of the review before; the old words remain in the
      // history.
      task.reviewFeedback = feedback
      const { status } = task
      return { task, event: { type: 'review', ...actor, status, feedback, summary: `Task ${status}` } }
    })
  }

  /**
   * Every write of the ledger goes through here. The callback changes the known task in place or
   * makes a new one, and tells what happened; the times of change, the event's id and the history
   * are added here, so that no change goes unrecorded.
   */
  #change(
    taskId: string,
    change: (
      known: DelegatedTask | undefined,
      now: number,
    ) => { task: DelegatedTask; event: Omit<TaskEvent, 'id' | 'timestamp'> },
  ): DelegatedTask {
    return this.#file.update((tasks) => {
      const known = tasks.find(({ id }) => id === taskId)
      // Read once, so that a new task's createdAt, its updatedAt and its first event carry the
      // same time.
      const now = this.#now()
      const { task, event } = change(known, now)
      task.updatedAt = now
      task.history.push({ id: createRecordId('task-event', now), timestamp: now, ...event })
      // A known task is already in the list and was changed there; pushing it would list it twice.
      // So a callback must return the very object it was given.
      if (!known) tasks.push(task)
      return task
    })
  }
}

export function locateTaskLedger(agentDir: string): string {
  return join(agentDir, 'task-ledger.json')
}

/**
 * Holds each optional field of Assignment. One that is added there but not here would keep its old
 * value when a task is assigned again.
 */
const NOTHING_SAID = {
  escalationType: undefined,
  scratchpadPath: undefined,
  context: undefined,
  acceptanceCriteria: undefined,
}

/**
 * A reporter names neither owner nor goal, so these stay empty. The status is replaced at once by
 * that of the report.
 */
function taskOfReport(id: string, { actorId, actorName }: TaskActor, now: number): DelegatedTask {
  return {
    id,
    ownerAgentId: '',
    ownerAgentName: '',
    assigneeAgentId: actorId,
    assigneeAgentName: actorName,
    source: 'external',
    task: '',
    status: 'delegated',
    createdAt: now,
    updatedAt: now,
    history: [],
  }
}

/**
 * Fields that were cleared are undefined, which JSON leaves out, so they come back as absent and
 * must pass.
 */
const isOptionalText = orAbsent(isText)
/** Another version may know more statuses and sources. */
const isDelegatedTask = recordOf<DelegatedTask>({
  id: isText,
  ownerAgentId: isText,
  ownerAgentName: isText,
  assigneeAgentId: isText,
  assigneeAgentName: isText,
  source: isText as Check<DelegatedTask['source']>,
  escalationType: isOptionalText as Check<DelegatedTask['escalationType']>,
  scratchpadPath: isOptionalText,
  task: isText,
  context: isOptionalText,
  acceptanceCriteria: isOptionalText,
  metadata: orAbsent(isRecord),
  status: isText as Check<DelegatedTaskStatus>,
  createdAt: isNumber,
  updatedAt: isNumber,
  lastInboxMessageId: isOptionalText,
  latestSummary: isOptionalText,
  latestResult: isOptionalText,
  evidence: isOptionalText,
  reviewFeedback: isOptionalText,
  history: listOf(isRecord as Check<unknown> as Check<TaskEvent>),
})
