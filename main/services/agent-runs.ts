/** What the runs of the agents work with. The agent manager makes a runtime for each agent from it. */
import { homedir } from 'node:os'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { LocalCliRuns } from '../agents/manager/cli-runs/local-cli-runs.ts'
import { AgentTriggers } from '../agents/manager/triggers/agent-triggers.ts'
import { readComputerUseResource } from '../agents/runtime/computer-use-fragment.ts'
import {
  AgentRuntime,
  type AgentRuntimeServices,
  type CreateAgentRuntime,
} from '../agents/runtime/run/agent-runtime.ts'
import { ApprovalIds } from '../agents/runtime/run/approvals.ts'
import { ModelCalls } from '../agents/runtime/run/model-calls.ts'
import type { Frame } from '../app/frame.ts'
import { userMcpTools } from '../mcp/index.ts'
import type { createAgentServices } from './agent-services.ts'
import { createAgentTools } from './agent-tools.ts'
import type { createBrowserServices } from './browser-services.ts'
import type { createChannelServices } from './channel-services.ts'
import type { createCliChatServices } from './cli-chat-services.ts'
import type { createCliServices } from './cli-services.ts'
import type { createComputerUseServices } from './computer-use-services.ts'
import type { createConnectorServices } from './connector-services.ts'
import type { createExtensionServices } from './extension-services.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { ModelServices } from './model-services.ts'
import type { createOrganisationServices } from './organisation-services.ts'

/**
 * An intersection of what the create functions return, so a name that two of them declare has to
 * satisfy both types.
 */
type Dependencies = ModelServices &
  ReturnType<typeof createCliServices> &
  ReturnType<typeof createCliChatServices> &
  ReturnType<typeof createMemoryServices> &
  ReturnType<typeof createExtensionServices> &
  ReturnType<typeof createOrganisationServices> &
  ReturnType<typeof createConnectorServices> &
  ReturnType<typeof createBrowserServices> &
  ReturnType<typeof createComputerUseServices> &
  ReturnType<typeof createAgentServices> &
  ReturnType<typeof createChannelServices> & { frame: Frame; broadcastToWindows: PushToPages }

export type AgentRuns = ReturnType<typeof createAgentRuns>

export function createAgentRuns(dependencies: Dependencies) {
  const { frame, agentEventBuses, desktopController, connectedApps } = dependencies
  const { shell } = frame
  const now = Date.now
  // Both texts are requested once, here. Which of the two is used is decided later, each time
  // getComputerUseFragment is called.
  const withDispatcher = readComputerUseResource(shell.app, 'agent-prompt-fragment.md')
  const withoutDispatcher = readComputerUseResource(shell.app, 'agent-prompt-fragment-no-claude.md')

  const agentTools = createAgentTools(dependencies)
  // One object for all runtimes. The dependencies are spread first, so entries written after them
  // replace any of the same name. ApprovalIds is created once here, so the agents share one
  // instance.
  const agentRuntimeServices: AgentRuntimeServices = {
    ...dependencies,
    modelCalls: new ModelCalls(dependencies),
    agentTools,
    approvalIds: new ApprovalIds(now),
    // This and the next two are functions, so that a run sees the event bus, connectors and tools
    // of the moment it asks and not those present at startup.
    getAgentEventBus: () => agentEventBuses.getAgentEventBus(),
    listConnectedConnectors: () => connectedApps.list(),
    listUserMcpTools: () => userMcpTools(dependencies.mcpClient),
    // Looks for the dispatcher at each call, so the text fits the state at that time: the first
    // fragment while there is a dispatcher, the other while there is none.
    getComputerUseFragment: () => (desktopController.getComputerUseDispatcher() ? withDispatcher : withoutDispatcher),
    windows: shell.windows,
    tellOutside: (context, text) => dependencies.accountSubscriptions.tellOutside(context, text),
    // The result is not waited for, so a run goes on without learning whether the notification was
    // shown.
    notify: (notification) => void shell.system.notify(notification),
    environment: process.env,
    now,
    log: (message) => frame.log('agent', message),
  }
  // Each call makes a new runtime around the same services object, so state that those services
  // keep is common to the agents.
  const createAgentRuntime: CreateAgentRuntime = (agent) => new AgentRuntime(agent, agentRuntimeServices)
  // Triggers and local CLI runs get the dependencies themselves and not agentRuntimeServices, so
  // an entry added only there does not reach them.
  const agentTriggers = new AgentTriggers({
    ...dependencies,
    homeFolder: homedir(),
    environment: process.env,
    now,
    log: (message) => frame.log('agents', message),
  })
  const localCliRuns = new LocalCliRuns({
    ...dependencies,
    team: dependencies.agentManager.team,
    environment: process.env,
    now,
    log: (message) => frame.log('agents', message),
  })
  return { agentTools, agentRuntimeServices, createAgentRuntime, agentTriggers, localCliRuns }
}
