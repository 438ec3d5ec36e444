/** What agents take on in the channels: each says what it does, is reminded of it, and finishes it itself. */
import { errorMessage } from '../../window-bridge/result.ts'
import { cutText } from '../cut-text.ts'
import type { AgentActiveTask, AgentActiveTaskStore } from './active-task-store.ts'
import { isAgentInChannel } from './agent-membership.ts'
import type { ChannelStore } from './channel-store.ts'
import type { AgentChannelPosting } from './posting/agent-channel-posting.ts'

/**
 * Counted for one agent in one channel, and for active tasks alone.
 */
export const MAX_TASKS_PER_CHANNEL = 10
const MAX_DESCRIPTION_LENGTH = 500
const MIN_CHECKIN_SECONDS = 60
const MAX_CHECKIN_SECONDS = 3_600

export type TaskClaim = {
  agentId: string
  channelId: string
  description: string
  /** Also said in the channel. */
  claimMessage?: string
  /** How often the agent wants to be woken for it. */
  checkinSeconds?: number | undefined
}

/** What was said in the channel. null when there was nothing to say. */
export type Announcement = { ok: true; messageId: string } | { ok: false; reason: string } | null
/**
 * The change has been stored even if the announcement failed, so callers must look at the
 * announcement separately.
 */
type TaskChange = { ok: true; task: AgentActiveTask; announcement: Announcement }

export type ClaimResult =
  TaskChange | { ok: false; reason: 'no_description' | 'channel_not_found' | 'not_a_member' | 'too_many_tasks' }
type OwnerRefusal = { ok: false; reason: 'task_not_found' | 'not_task_owner' }
/**
 * Carries the task when it was already completed, so that the caller can tell which one it was.
 */
export type FinishResult = TaskChange | OwnerRefusal | { ok: false; reason: 'already_completed'; task: AgentActiveTask }
export type ActivityResult = { ok: true; task: AgentActiveTask } | OwnerRefusal

type Dependencies = {
  channelStore: Pick<ChannelStore, 'getChannel' | 'isChannelMember'>
  agentActiveTaskStore: AgentActiveTaskStore
  agentChannelPosting: Pick<AgentChannelPosting, 'postFromAgent'>
  /** Wakes the agent for its task from time to time. */
  scheduleTaskCheckin: (taskId: string) => void
  cancelTaskCheckin: (taskId: string) => void
  log: (message: string) => void
}

export class ActiveTasks {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Refusals come before anything is stored, so a refused claim leaves no task, check-in or
   * message behind. After that the order is: store, schedule, announce.
   */
  claim({ agentId, channelId, claimMessage = '', checkinSeconds = 0, ...claim }: TaskClaim): ClaimResult {
    const { channelStore, agentActiveTaskStore } = this.#dependencies
    // Trimmed before it is cut, so that blanks at the start take no room and a description of
    // nothing but blanks is refused below.
    const description = cutText(claim.description.trim(), MAX_DESCRIPTION_LENGTH)
    if (!description) return { ok: false, reason: 'no_description' }
    if (!channelStore.getChannel(channelId)) return { ok: false, reason: 'channel_not_found' }
    if (!isAgentInChannel(channelStore, channelId, agentId)) return { ok: false, reason: 'not_a_member' }
    // With ten active tasks the eleventh claim is refused; the count is taken before the new task
    // is stored.
    if (agentActiveTaskStore.countActiveTasksInChannel(agentId, channelId) >= MAX_TASKS_PER_CHANNEL) {
      return { ok: false, reason: 'too_many_tasks' }
    }
    const task = agentActiveTaskStore.createActiveTask({
      agentId,
      channelId,
      description,
      claimMessage: claimMessage.trim() || null,
      checkinIntervalSec: checkinSeconds > 0 ? limitInterval(checkinSeconds) : null,
    })
    // The scheduler gets nothing but the id, so the task has to be in the store by now. A task
    // without an interval is not scheduled.
    if (task.checkinIntervalSec) this.#attemptCheckin('scheduleTaskCheckin', task.id)
    return { ok: true, task, announcement: this.#announce(task, claimMessage) }
  }

  /**
   * Marks the task as completed before its check-in is cancelled and the message is posted; a
   * failure of either leaves it completed.
   */
  finish(agentId: string, taskId: string, completionMessage = ''): FinishResult {
    const found = this.#findOwn(agentId, taskId)
    if (!found.ok) return found
    const { task } = found
    // Keeps a second call from posting another completion message.
    if (task.status === 'completed') return { ok: false, reason: 'already_completed', task }
    // The task found above stands in if the store no longer has the row.
    const cleared = this.#dependencies.agentActiveTaskStore.clearActiveTask(taskId) ?? task
    // Also called for a task that had no check-in, so the dependency has to accept such an id.
    this.#attemptCheckin('cancelTaskCheckin', taskId)
    return { ok: true, task: cleared, announcement: this.#announce(task, completionMessage) }
  }

  /** `time` is now when it is left out, or no time: one in nanoseconds could be stored, but never read again. */
  noteActivity(agentId: string, taskId: string, time = Number.NaN): ActivityResult {
    const found = this.#findOwn(agentId, taskId)
    if (!found.ok) return found
    const { agentActiveTaskStore } = this.#dependencies
    // undefined lets the store fill in its own clock. The default of NaN is no date and ends up
    // there as well.
    agentActiveTaskStore.updateActiveTaskActivity(taskId, isDate(time) ? time : undefined)
    return { ok: true, task: agentActiveTaskStore.getActiveTask(taskId) ?? found.task }
  }

  /**
   * Tells a missing task from one that belongs to another agent. Finishing and noting activity
   * both pass through here before they change anything.
   */
  #findOwn(agentId: string, taskId: string): { ok: true; task: AgentActiveTask } | OwnerRefusal {
    const task = this.#dependencies.agentActiveTaskStore.getActiveTask(taskId)
    if (!task) return { ok: false, reason: 'task_not_found' }
    return task.agentId === agentId ? { ok: true, task } : { ok: false, reason: 'not_task_owner' }
  }

  /** The task stands whether or not its check-ins work. */
  #attemptCheckin(name: 'scheduleTaskCheckin' | 'cancelTaskCheckin', taskId: string) {
    // An error is logged and goes no further, since the task has already been stored or completed
    // and the caller must still get it.
    try {
      this.#dependencies[name](taskId)
    } catch (error) {
      this.#dependencies.log(`[task-checkin] ${name} failed: ${errorMessage(error)}`)
    }
  }

  /** The task stands whether or not this works. */
  #announce({ agentId, channelId }: AgentActiveTask, text: string): Announcement {
    // A claim or finish without a message posts nothing and reports null, which is not a failure.
    if (!text.trim()) return null
    try {
      const posted = this.#dependencies.agentChannelPosting.postFromAgent(agentId, channelId, text.trim())
      // A refusal by the channel and a thrown error reach the caller in the same form, with a
      // reason as text.
      return posted.ok ? { ok: true, messageId: posted.message.id } : { ok: false, reason: posted.reason }
    } catch (error) {
      return { ok: false, reason: errorMessage(error) }
    }
  }
}

/**
 * A Date reaches 8.64e15 milliseconds to either side of 1970. A present time in nanoseconds, about
 * 1.7e18, lies beyond that and turns into NaN.
 */
function isDate(time: number): boolean {
  return !Number.isNaN(new Date(time).getTime())
}

/**
 * Whole seconds from one minute to one hour: 30 becomes 60, 90.5 becomes 90 and 7200 becomes 3600.
 * Zero and negative values do not get here, as claim takes them for no check-in.
 */
function limitInterval(seconds: number): number {
  return Math.min(Math.max(Math.floor(seconds), MIN_CHECKIN_SECONDS), MAX_CHECKIN_SECONDS)
}
