/** What an agent takes on in the channels, so that it does not forget it between its runs. */
import {
  type ActiveTasks,
  type AgentActiveTaskStore,
  type Announcement,
  MAX_TASKS_PER_CHANNEL,
} from '../../../channels/index.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { toolRefusal } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'

/**
 * The store is narrowed to its one reading method. Changes go through activeTasks, which also
 * reports on the messages posted.
 */
export type ActiveTaskToolDependencies = {
  activeTasks: ActiveTasks
  agentActiveTaskStore: Pick<AgentActiveTaskStore, 'listActiveTasksForAgent'>
}

/**
 * The tools check that the needed ids are there, leave the other rules to activeTasks and turn its
 * outcome into sentences for the model. The agent's id comes from the run's setting and never from
 * the arguments, so a model can't name another agent as the one acting.
 */
export function createActiveTaskTools({ activeTasks, agentActiveTaskStore }: ActiveTaskToolDependencies) {
  return {
    set_active_task(params, { parts }) {
      const channelId = textOf(params['channelId'])
      if (!channelId) return toolRefusal('set_active_task: channelId is required.')
      // An empty description is not caught here but comes back as no_description. An absent
      // claimMessage goes in as an empty text.
      const claim = activeTasks.claim({
        agentId: parts.agent.config.id,
        channelId,
        description: textOf(params['description']),
        claimMessage: textOf(params['claimMessage']),
        checkinSeconds: numberOf(params['checkinIntervalSec']),
      })
      if (claim.ok) {
        // The id has to be in the answer, since clear_active_task and update_task_activity ask for
        // it.
        return joinSentences(
          `Active task claimed (id: ${claim.task.id}).`,
          describeAnnouncement('Claim', claim.announcement),
          'Call clear_active_task with this id when the work is genuinely complete.',
        )
      }
      // Each reason needs a case: one without would leave the method with no answer for the model.
      switch (claim.reason) {
        case 'no_description':
          return toolRefusal('set_active_task: description is required (non-empty after trim).')
        case 'channel_not_found':
          return toolRefusal(`Channel "${channelId}" not found.`)
        case 'not_a_member':
          return toolRefusal('You are not a member of that channel.')
        case 'too_many_tasks':
          return toolRefusal(
            `You already have ${MAX_TASKS_PER_CHANNEL} active tasks in this channel (the cap). Clear one with clear_active_task before claiming another.`,
          )
      }
    },

    get_active_tasks(params, { parts }) {
      const channelId = textOf(params['channelId'])
      // Without a channel the key is left out altogether, so the selection does not ask for a
      // channel with an empty name.
      const selection = channelId ? { channelId } : {}
      const tasks = agentActiveTaskStore.listActiveTasksForAgent(parts.agent.config.id, selection)
      if (tasks.length === 0) return 'No active tasks.'
      // The number in brackets is a position in this list only. Tasks are addressed by the id at
      // the end of the line.
      const lines = tasks.map(
        (task, index) =>
          `[${index + 1}] ${task.description} — channel ${task.channelId}, started ${new Date(task.startedAt).toISOString()} (id: ${task.id})`,
      )
      return [`${tasks.length} active task(s):`, ...lines].join('\n')
    },

    clear_active_task(params, { parts }) {
      const taskId = textOf(params['taskId'])
      if (!taskId) return toolRefusal('clear_active_task: taskId is required.')
      // The task is looked up by the agent and the id together, and a second call for a finished
      // task is refused as already_completed.
      const result = activeTasks.finish(parts.agent.config.id, taskId, textOf(params['completionMessage']))
      if (result.ok) {
        return joinSentences(
          `Active task cleared (id: ${result.task.id}).`,
          describeAnnouncement('Completion', result.announcement),
        )
      }
      switch (result.reason) {
        case 'task_not_found':
          return toolRefusal(`Task "${taskId}" not found.`)
        case 'not_task_owner':
          return toolRefusal('Only the agent that created a task can clear it.')
        case 'already_completed':
          return toolRefusal(`Task "${taskId}" was already completed.`)
      }
    },

    update_task_activity(params, { parts }) {
      const taskId = textOf(params['taskId'])
      if (!taskId) return toolRefusal('update_task_activity: taskId is required.')
      // An absent or unusable ts goes in as undefined. The answer then quotes lastActivityAt from
      // the task, so the model sees the time that was stored.
      const result = activeTasks.noteActivity(parts.agent.config.id, taskId, numberOf(params['ts']))
      if (result.ok) return `Task activity bumped (id: ${taskId}, ts: ${result.task.lastActivityAt}).`
      // Any reason but task_not_found is worded as one of ownership, so a new reason would need
      // its own sentence here.
      const isUnknown = result.reason === 'task_not_found'
      return toolRefusal(isUnknown ? `Task "${taskId}" not found.` : 'Only the agent that owns a task can bump it.')
    },
  } satisfies AgentToolExecutors
}

/**
 * A message that could not be posted does not undo the claim or the clearing. The model is told of
 * both, and can post again. With no announcement the empty text is dropped by joinSentences.
 */
function describeAnnouncement(kind: 'Claim' | 'Completion', announcement: Announcement): string {
  if (!announcement) return ''
  return announcement.ok
    ? `${kind} message posted (messageId: ${announcement.messageId}).`
    : `${kind} message NOT posted: ${announcement.reason}.`
}

function joinSentences(...sentences: string[]): string {
  return sentences.filter(Boolean).join(' ')
}

function numberOf(value: unknown): number | undefined {
  // Stricter than a conversion: the text "60" gives undefined, not 60, and so do NaN and Infinity,
  // while 0 is kept.
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
