/** What the runs of one agent work with. Put together at its first run. */
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import type { SectionMcpServer } from '../../../../window-bridge/organisation.ts'
import type { AgentEventBus } from '../../../channels/index.ts'
import type { DesktopController } from '../../../computer-use/dispatcher/desktop-controller.ts'
import type { MemorySync, OrganisationMemories } from '../../../memory/index.ts'
import type { CompletionTransport } from '../../../providers/completions/completion-transport.ts'
import type { ProviderManager } from '../../../providers/provider-manager.ts'
import type { RunBriefs } from '../playbook/run-briefs.ts'
import type { AgentTasks } from '../tasks/agent-tasks.ts'
import type { RuntimeAgent } from './agent-runtime.ts'
import type { AgentStanding } from './agent-standing.ts'
import type { AgentStores } from './agent-stores.ts'
import type { Approvals } from './approvals.ts'
import type { ModelCalls } from './model-calls.ts'
import type { OwnBrowser } from './own-browser.ts'
import type { PromptServices } from './prompt/agent-prompt.ts'
import type { ReviewChain, ReviewedDeliveries } from './reviews.ts'
import type { RunReports } from './run-reports.ts'
import type { AgentTool } from './tools/agent-tool.ts'
import type { ToolSetting } from './tools/tool-setting.ts'

/** What all agents share. */
export type RunServices = PromptServices & {
  modelCalls: ModelCalls
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  organisationMemories: Pick<
    OrganisationMemories,
    'getMemoryServiceForOrg' | 'getStagedMemoryServiceForOrg' | 'getEngagementTrackerForOrg'
  >
  memorySync: MemorySync
  deliveryStore: ReviewedDeliveries
  reviewChain: ReviewChain
  runBriefs: Pick<RunBriefs, 'writeRunBrief' | 'condenseRunBriefs'>
  agentTools: AgentToolCatalogue
  agentMcpTools: AgentMcpTools
  /** The tools of the MCP servers that the user has added for everybody. */
  listUserMcpTools: () => AgentTool[]
  embeddedBrowserManager: AgentBrowsing
  desktopController: Pick<DesktopController, 'getComputerUseDispatcher'>
  broadcastToWindows: PushToPages
  environment: NodeJS.ProcessEnv
}

export interface AgentToolCatalogue {
  /** Finds out which tools the agent has written by now. */
  refreshCustomTools(setting: ToolSetting): Promise<void>
  /** With `worker`, what a coordinator could use if it did the work itself. */
  buildTools(setting: ToolSetting, mode: 'current' | 'worker'): AgentTool[]
}

export interface AgentMcpTools {
  /** The tools of these servers of the user, for all agents of a section. */
  getAgentMcpTools(sectionId: string, servers: SectionMcpServer[]): Promise<AgentTool[]>
}

export interface AgentBrowsing {
  beginRun(agentId: string): void
  /** How a task was done is remembered for the next that is like it. */
  recordSuccessfulTaskCompletion(agentId: string, orgId: string, taskId: string, task: string): void
}

/** Of one agent. */
export type AgentParts = {
  agent: RuntimeAgent
  services: RunServices
  stores: AgentStores
  tasks: AgentTasks
  standing: AgentStanding
  approvals: Approvals
  browser: OwnBrowser
  reports: RunReports
  eventBus: Pick<AgentEventBus, 'emitEvent' | 'sendTo' | 'broadcastToDepartment'>
  /** Ends when the agent is deleted or its account left. */
  closing: AbortSignal
}
