/** Wakes agents to look after what they have taken on in the channels, as often as they want to. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentActiveTask, AgentActiveTaskStore, ChannelStore } from '../../../channels/index.ts'
import type { AgentManager } from '../agent-manager.ts'
import type { LoadedAgents } from '../loaded-agents.ts'
import { MAX_TIMER_MS } from './agent-heartbeat.ts'

type Dependencies = {
  agents: LoadedAgents
  agentActiveTaskStore: Pick<AgentActiveTaskStore, 'getActiveTask' | 'listActiveTasks' | 'listActiveTasksForAgent'>
  channelStore: Pick<ChannelStore, 'getChannel'>
  wakeAgentFromIpc: AgentManager['wakeAgentFromIpc']
  log: (message: string) => void
}

export class TaskCheckins {
  readonly #dependencies: Dependencies
  readonly #timers = new Map<string, NodeJS.Timeout>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Nothing for a task that is done or wants no check-ins. */
  schedule(taskId: string): void {
    this.cancel(taskId)
    const task = this.#findTask(taskId)
    if (!task) return
    const intervalMs = Math.min(task.checkinIntervalSec * 1_000, MAX_TIMER_MS)
    this.#timers.set(
      taskId,
      setTimeout(() => this.#checkIn(taskId), intervalMs),
    )
  }

  /** One question for all: most agents have no task. */
  scheduleAll(): void {
    const { agents, agentActiveTaskStore } = this.#dependencies
    for (const { id, agentId } of agentActiveTaskStore.listActiveTasks()) {
      const status = agents.get(agentId)?.config.status
      if (status && status !== 'stopped' && status !== 'failed') this.schedule(id)
    }
  }

  scheduleAllOf(agentId: string): void {
    for (const { id } of this.#dependencies.agentActiveTaskStore.listActiveTasksForAgent(agentId)) this.schedule(id)
  }

  cancel(taskId: string): void {
    clearTimeout(this.#timers.get(taskId))
    this.#timers.delete(taskId)
  }

  cancelAllOf(agentId: string): void {
    if (this.#timers.size === 0) return
    const { agentActiveTaskStore, log } = this.#dependencies
    try {
      const tasks = agentActiveTaskStore.listActiveTasksForAgent(agentId, { includeCompleted: true })
      for (const { id } of tasks) this.cancel(id)
    } catch (error) {
      log(`[task-checkin] cancelAllTaskCheckinsForAgent failed for ${agentId}: ${errorMessage(error)}`)
    }
  }

  cancelAll(): void {
    for (const taskId of [...this.#timers.keys()]) this.cancel(taskId)
  }

  #checkIn(taskId: string) {
    const { agents, channelStore, wakeAgentFromIpc, log } = this.#dependencies
    this.#timers.delete(taskId)
    try {
      const task = this.#findTask(taskId)
      const status = task && agents.get(task.agentId)?.config.status
      if (!task || !status || status === 'stopped' || status === 'failed') return
      const { agentId, channelId, description } = task
      const channelName = channelStore.getChannel(channelId)?.name ?? '(unknown)'
      wakeAgentFromIpc(agentId, `active_task_checkin: ${description}`, {
        source: 'task_checkin',
        metadata: { taskCheckin: { taskId, channelId, channelName, description } },
      })
    } catch (error) {
      log(`[task-checkin] fire body threw for task ${taskId}: ${errorMessage(error)}`)
    }
    try {
      this.schedule(taskId)
    } catch (error) {
      log(`[task-checkin] no further check-in for task ${taskId}: ${errorMessage(error)}`)
    }
  }

  #findTask(taskId: string): (AgentActiveTask & { checkinIntervalSec: number }) | null {
    const task = this.#dependencies.agentActiveTaskStore.getActiveTask(taskId)
    const { status, checkinIntervalSec } = task ?? {}
    return task && status === 'active' && checkinIntervalSec ? { ...task, checkinIntervalSec } : null
  }
}
