/*
 * Answers the bridge calls with which agents claim, list, finish and refresh their tasks in a
 * channel. Each method reads its parameters as text, refuses the first id that is missing and
 * leaves the work to the injected store or task object, whose result it turns into an answer.
 * Claiming and finishing can also post a message; how that went travels in the same answer and
 * does not change whether the call succeeded.
 */
import { type BridgeAnswer, bridgeMethod, type Parameters, refuse } from '../../local-bridge/bridge-method.ts'
import type { AgentActiveTaskStore } from '../active-task-store.ts'
import { type ActiveTasks, type Announcement, MAX_TASKS_PER_CHANNEL } from '../active-tasks.ts'
import { NOT_A_MEMBER } from './channel-methods.ts'

export type ActiveTaskMethodDependencies = {
  agentActiveTaskStore: AgentActiveTaskStore
  activeTasks: ActiveTasks
}

export function createActiveTaskMethods({ agentActiveTaskStore, activeTasks }: ActiveTaskMethodDependencies) {
  // Shared entrance of the two methods that name a single task. `run` is reached only with both
  // ids present, so neither method checks them again; if both are missing, the agent id is
  // reported first.
  const forTask = (run: (agentId: string, taskId: string, params: Parameters) => BridgeAnswer) =>
    bridgeMethod((params) => {
      const [agentId, taskId] = [params.text('agent_id'), params.text('task_id')]
      if (!agentId) return refuse('agent_id is required.')
      return taskId ? run(agentId, taskId, params) : refuse('task_id is required.')
    })

  return {
    agent_set_active_task: bridgeMethod((params) => {
      const [agentId, channelId] = [params.text('agent_id'), params.text('channel_id')]
      if (!agentId) return refuse('agent_id is required.')
      if (!channelId) return refuse('channel_id is required.')
      // An interval below the range is raised, not refused: 30 seconds become 60.
      const claim = activeTasks.claim({
        agentId,
        channelId,
        description: params.text('description'),
        claimMessage: params.text('claim_message'),
        checkinSeconds: params.wholeNumber('checkin_interval_sec', 60, 3600),
      })
      // The claim stands even if its message could not be posted: the answer stays ok and carries
      // `warning` in place of `posted_message_id`.
      if (claim.ok) return { ok: true, task: claim.task, ...describeAnnouncement('claim_message', claim.announcement) }
      // There is no default, so a new reason for a refused claim needs a case of its own here, or
      // the method would end without an answer.
      switch (claim.reason) {
        case 'no_description':
          return refuse('description is required (non-empty after trim).')
        case 'channel_not_found':
          return refuse(`Channel "${channelId}" not found.`, claim.reason)
        case 'not_a_member':
          return refuse(NOT_A_MEMBER, claim.reason)
        case 'too_many_tasks':
          // The spread keeps `ok: false` and the reason, which gives `{ ok: false, reason:
          // 'too_many_tasks', limit: 10 }`.
          return { ...claim, limit: MAX_TASKS_PER_CHANNEL }
      }
    }),

    agent_get_active_tasks: bridgeMethod((params) => {
      const [agentId, channelId] = [params.text('agent_id'), params.text('channel_id')]
      if (!agentId) return refuse('agent_id is required.')
      // Without a channel the key is left out altogether, so that the tasks are not narrowed to a
      // channel with an empty id.
      const selection = channelId ? { channelId } : {}
      return { ok: true, tasks: agentActiveTaskStore.listActiveTasksForAgent(agentId, selection) }
    }),

    agent_clear_active_task: forTask((agentId, taskId, params) => {
      const result = activeTasks.finish(agentId, taskId, params.text('completion_message'))
      if (result.ok) {
        return { ok: true, task: result.task, ...describeAnnouncement('completion_message', result.announcement) }
      }
      // Finishing twice counts as success, so an agent may repeat the call. The second answer says
      // nothing of a message.
      if (result.reason === 'already_completed') return { ok: true, task: result.task, already_completed: true }
      return refuseTask(taskId, result.reason, 'Only the agent that created a task can clear it.')
    }),

    agent_update_task_activity: forTask((agentId, taskId, params) => {
      const result = activeTasks.noteActivity(agentId, taskId, params.number('ts'))
      return result.ok ? result : refuseTask(taskId, result.reason, 'Only the agent that owns a task can bump it.')
    }),
  }
}

/**
 * Both callers share the wording for a missing task; `ownersOnly` is used only when the task
 * exists but belongs to another agent. The reason goes along unchanged.
 */
function refuseTask(taskId: string, reason: 'task_not_found' | 'not_task_owner', ownersOnly: string): BridgeAnswer {
  return refuse(reason === 'task_not_found' ? `Task "${taskId}" not found.` : ownersOnly, reason)
}

function describeAnnouncement(name: string, announcement: Announcement): BridgeAnswer {
  // Adds no key when there was no announcement. A suppressed one gives, for example,
  // `claim_message not posted: suppressed`.
  if (!announcement) return {}
  return announcement.ok
    ? { posted_message_id: announcement.messageId }
    : { warning: `${name} not posted: ${announcement.reason}` }
}
