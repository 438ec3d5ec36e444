/** What starts runs without anybody asking: schedules, heartbeats, watched files, requests from outside and check-ins. */
import type { AgentConfig } from '../../agent-config.ts'

export interface AgentTriggers {
  /** Where requests come in. Those that arrive while the agents are loaded wait for the end of it. */
  startServers(): void
  /** An expression that is not valid starts nothing. */
  startCron(agentId: string, expression: string): void
  cancelCron(agentId: string): void
  hasCron(agentId: string): boolean
  /** Watches the files of its enabled triggers, and ends the watches of those that are gone. */
  registerTriggers(config: AgentConfig): void
  stopFileWatchersForAgent(agentId: string): void
  /** Nothing for an agent without one. */
  startHeartbeat(config: AgentConfig): void
  stopHeartbeat(agentId: string): void
  scheduleTaskCheckin(taskId: string): void
  cancelTaskCheckin(taskId: string): void
  /** For all its active tasks that have an interval. */
  scheduleTaskCheckinsForAgent(agentId: string): void
  cancelAllTaskCheckinsForAgent(agentId: string): void
  /** Once all agents are loaded: runs that were due while the app was closed. */
  runCatchUpTasks(): void
  /** Tells the computer when to wake up. */
  updatePmsetForAllAgents(): void
  /** Ends all of it. The next account starts it again. */
  shutdown(): void
}
