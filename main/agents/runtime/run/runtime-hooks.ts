/** What an agent's runtime asks of those who know all agents. */
import type { SectionMcpServer } from '../../../../window-bridge/organisation.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import type { AgentStatus } from '../../agent-config.ts'
import type { RunSource } from '../run-source.ts'
import type { Delivery } from './reviews.ts'
import type { RunChannelContext } from './run-options.ts'

export type WakeOptions = {
  /** `agent_message` when absent. */
  source?: RunSource
  channelContext?: RunChannelContext
  /** The agent whose message in a channel is to be answered. */
  mentionedBy?: string
  externalContext?: ExternalContext
  metadata?: Record<string, unknown>
}

export type Colleague = { id: string; name: string; role?: string; departmentId?: string; status: AgentStatus }
export type TeamMember = { name: string; role?: string; description?: string; specialty?: string }
export type TeamRoster = {
  sectionName?: string | null
  managerName?: string | null
  teammates: TeamMember[]
  directReports: TeamMember[]
}

/** One object for each runtime. None of them may throw. */
export type AgentRuntimeHooks = {
  /** The runtime has already set the status in the agent's record. `detail` says why, or is the last output. */
  onStatusChange(status: AgentStatus, detail?: string): void
  /** Asks for a run of this or another agent, unless it was just asked for the same. */
  wakeAgent(agentId: string, text: string, options?: WakeOptions): void
  /** Asks for one more run of this agent in any case: work has come that the last one did not see. */
  requestRun(text: string): void
  /** Whether a task in the inbox gets a run of its own, which waits in the queue. */
  hasRunToCome(taskId: string): boolean
  /** Undefined for an agent that is not loaded. */
  getAgentDir(agentId: string): string | undefined
  /** Whether an agent is gone, or does nothing that others ask of it until somebody starts it again. */
  isAtRest(agentId: string): boolean
  /** Where the run in progress of an agent has come from, if it was from outside. */
  getExternalContextOf(agentId: string): ExternalContext | null
  listAllAgents(): Colleague[]
  /** Those of its section, itself among them. */
  getDepartmentAgents(): { id: string; name: string }[]
  getTeamRoster(): TeamRoster | null
  /** A delivery has reached the user, or was rejected. */
  onDeliveryPublished(delivery: Delivery): void
  /** The section in which the pages list the agent. */
  getSection(): { id: string; powerups?: { mcpServers?: SectionMcpServer[] } } | null
  /** Puts a message into the user's inbox. */
  tellUser(content: string): void
  /** Holds the time limit of the run while it waits for others. Call the answer when the wait is over. */
  beginWait(): () => void
  setGoal(goal: string): void
  /** The triggers or the schedule in the agent's record are others now. */
  onTriggersChanged(): void
}
