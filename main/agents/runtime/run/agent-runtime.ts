/** Runs one agent whose model is called by the app itself. It lives as long as the agent is loaded. */
import type { MembershipChange } from '../../../channels/index.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { AgentTasks } from '../tasks/agent-tasks.ts'
import type { AgentRunResult, RuntimeRunOptions } from './run-options.ts'
import type { AgentRuntimeHooks } from './runtime-hooks.ts'

export type RuntimeAgent = {
  /** The manager's own record, not a copy: both sides change it, and both write it to `config.json`. */
  config: AgentConfig
  agentDir: string
  hooks: AgentRuntimeHooks
}

export type CreateAgentRuntime = (agent: RuntimeAgent) => AgentRuntime

export interface AgentRuntime {
  /** What the agent does with tasks that it has handed out or was given. */
  readonly tasks: AgentTasks
  /** Begins when the run before has ended. Never rejects. */
  run(task: string, options?: RuntimeRunOptions): Promise<AgentRunResult>
  /** One more turn about the last run, for which nobody is told that the agent runs. A stopped agent answers what it last said. */
  sendMessage(text: string): Promise<{ output: string; error?: string }>
  /** For the user's Stop: ends what runs, and the agent hears nothing until its status changes again. */
  stop(): void
  /** For a time limit: ends what runs. An answer that was complete by then counts. */
  endRun(): void
  /** For good: the agent is deleted, or its account left. From then on nothing is written. Resolves when all has ended. */
  close(): Promise<void>
  /** Ids of other agents' approvals are passed over. */
  resolveApproval(approvalId: string, approved: boolean): void
  /** The answer or failure of the last run. */
  getLastOutput(): string
  /** Of the run in progress. */
  getCurrentRunExternalContext(): ExternalContext | null
  /** null while the agent has no browser of its own open. */
  getBrowserSessionInfo(): Promise<BrowserSessionInfo | null>
  onChannelMembershipChanged(channelId: string, change: MembershipChange): void
}

export type BrowserSessionInfo = {
  active: true
  tabCount: number
  currentTitle: string
  currentUrl: string
  isolated: true
}
