import { errorMessage } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import type { AgentActiveTask, AgentActiveTaskStore } from '../active-task-store.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { AgentChannelPosting } from '../posting/agent-channel-posting.ts'
import { type BridgeAnswer, bridgeMethod, type Parameters, refuse } from './bridge-method.ts'
import { refuseStranger } from './channel-methods.ts'

const MAX_TASKS_PER_CHANNEL = 10
const MAX_DESCRIPTION_LENGTH = 500

export type ActiveTaskMethodDependencies = {
  channelStore: ChannelStore
  agentActiveTaskStore: AgentActiveTaskStore
  agentChannelPosting: AgentChannelPosting
  /** Wakes the agent for its task from time to time. */
  scheduleTaskCheckin: (taskId: string) => void
  cancelTaskCheckin: (taskId: string) => void
  log: (message: string) => void
}

export function createActiveTaskMethods(dependencies: ActiveTaskMethodDependencies) {
  const { channelStore, agentActiveTaskStore, agentChannelPosting, log } = dependencies

  /** The task stands whether or not its check-ins work. */
  const attemptCheckin = (name: 'scheduleTaskCheckin' | 'cancelTaskCheckin', taskId: string) => {
    try {
      dependencies[name](taskId)
    } catch (error) {
      log(`[task-checkin] ${name} failed: ${errorMessage(error)}`)
    }
  }

  /** Says in the channel what the agent took on or finished. The task stands whether or not this works. */
  const announce = ({ agentId, channelId }: AgentActiveTask, name: string, text: string): BridgeAnswer => {
    if (!text) return {}
    try {
      const posted = agentChannelPosting.postFromAgent(agentId, channelId, text)
      return posted.ok ? { posted_message_id: posted.message.id } : { warning: `${name} not posted: ${posted.reason}` }
    } catch (error) {
      return { warning: `${name} not posted: ${errorMessage(error)}` }
    }
  }

  const asOwner = (refusal: string, run: (task: AgentActiveTask, params: Parameters) => BridgeAnswer) =>
    bridgeMethod((params) => {
      const [agentId, taskId] = [params.text('agent_id'), params.text('task_id')]
      if (!agentId) return refuse('agent_id is required.')
      if (!taskId) return refuse('task_id is required.')
      const task = agentActiveTaskStore.getActiveTask(taskId)
      if (!task) return refuse(`Task "${taskId}" not found.`, 'task_not_found')
      return task.agentId === agentId ? run(task, params) : refuse(refusal, 'not_task_owner')
    })

  return {
    agent_set_active_task: bridgeMethod((params) => {
      const [agentId, channelId] = [params.text('agent_id'), params.text('channel_id')]
      const description = cutText(params.text('description').trim(), MAX_DESCRIPTION_LENGTH)
      if (!agentId) return refuse('agent_id is required.')
      if (!channelId) return refuse('channel_id is required.')
      if (!description) return refuse('description is required (non-empty after trim).')
      const refusal = refuseStranger(channelStore, channelId, agentId)
      if (refusal) return refusal
      if (agentActiveTaskStore.countActiveTasksInChannel(agentId, channelId) >= MAX_TASKS_PER_CHANNEL) {
        return { ok: false, reason: 'too_many_tasks', limit: MAX_TASKS_PER_CHANNEL }
      }
      const claimMessage = params.text('claim_message').trim()
      const task = agentActiveTaskStore.createActiveTask({
        agentId,
        channelId,
        description,
        claimMessage: claimMessage || null,
        checkinIntervalSec: params.wholeNumber('checkin_interval_sec', 60, 3600) ?? null,
      })
      if (task.checkinIntervalSec) attemptCheckin('scheduleTaskCheckin', task.id)
      return { ok: true, task, ...announce(task, 'claim_message', claimMessage) }
    }),

    agent_get_active_tasks: bridgeMethod((params) => {
      const [agentId, channelId] = [params.text('agent_id'), params.text('channel_id')]
      if (!agentId) return refuse('agent_id is required.')
      const selection = channelId ? { channelId } : {}
      return { ok: true, tasks: agentActiveTaskStore.listActiveTasksForAgent(agentId, selection) }
    }),

    agent_clear_active_task: asOwner('Only the agent that created a task can clear it.', (task, params) => {
      if (task.status === 'completed') return { ok: true, task, already_completed: true }
      const cleared = agentActiveTaskStore.clearActiveTask(task.id) ?? task
      attemptCheckin('cancelTaskCheckin', task.id)
      const announced = announce(task, 'completion_message', params.text('completion_message').trim())
      return { ok: true, task: cleared, ...announced }
    }),

    agent_update_task_activity: asOwner('Only the agent that owns a task can bump it.', ({ id }, params) => {
      agentActiveTaskStore.updateActiveTaskActivity(id, params.number('ts'))
      return { ok: true, task: agentActiveTaskStore.getActiveTask(id) }
    }),
  }
}
