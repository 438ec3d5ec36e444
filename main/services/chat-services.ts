/** The main chat with all that it works with. Tools, connected apps, agents and skills join it here as they come. */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { logError } from '../app/log.ts'
import { type ConnectorsService, connectorToolsToChatTools } from '../connectors/index.ts'
import {
  ChatHistory,
  ChatMemory,
  ChatModels,
  FactExtraction,
  SystemPrompt,
  TarvioEngine,
  ToolTable,
  UserFacts,
} from '../engine/index.ts'
import { SpawnPlans } from '../engine/tools/index.ts'
import { type McpClient, mcpToolsToChatTools } from '../mcp/index.ts'
import { MediaInToolOutput } from '../model-text/media-in-tool-output.ts'
import { type ChatToolDependencies, createChatTools } from './chat-tools.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { createModelServices } from './model-services.ts'

type Dependencies = Omit<
  ChatToolDependencies,
  'organisationMemories' | 'chatMemory' | 'chatModels' | 'spawnPlans' | 'getActiveOrgId'
> & {
  models: ReturnType<typeof createModelServices>
  memories: ReturnType<typeof createMemoryServices>
  mcpClient: McpClient
  connectorsService: ConnectorsService
  pushToOverlay: PushToPages
  broadcastToWindows: PushToPages
}

export type ChatServices = ReturnType<typeof createChatServices>

export function createChatServices(dependencies: Dependencies) {
  const {
    frame,
    models,
    memories,
    orgFiles,
    agentManager,
    skillManager,
    mcpClient,
    connectorsService,
    pushToOverlay,
    broadcastToWindows,
  } = dependencies
  const { accounts } = frame
  const { providerManager, completionTransport } = models
  const { memorySync, embedText, organisationMemories } = memories
  const common = { now: Date.now, log: (message: string) => frame.log('TarvioEngine', message) }
  const chatMemory = new ChatMemory({ accounts, memorySync, embedText, ...common })
  const chatModels = new ChatModels({ providerManager, completionTransport })
  const factExtraction = new FactExtraction({ ...common, providerManager, completionTransport, chatMemory })
  const userFacts = new UserFacts({
    ...common,
    chatMemory,
    organisationMemories,
    completionTransport,
    broadcastToWindows,
  })

  const getActiveOrgId = () => tarvioEngine.getOrgIdOfTurn()
  const spawnPlans = new SpawnPlans({
    ...dependencies,
    getActiveOrgId,
    now: Date.now,
    log: (message) => frame.log('engine', message),
    logError,
  })
  const builtinTools = createChatTools({
    ...dependencies,
    organisationMemories,
    chatMemory,
    chatModels,
    spawnPlans,
    getActiveOrgId,
  })
  const tools = new ToolTable({
    builtinTools,
    getDefaultModel: () => providerManager.getDefaultModel(),
    getConnectorTools({ connectedConnectors }) {
      const tools = [...mcpToolsToChatTools(mcpClient), ...connectorToolsToChatTools(connectorsService)]
      return tools.length > 0 ? tools : connectorsService.getFallbackTools(connectedConnectors)
    },
  })

  const systemPrompt: SystemPrompt = new SystemPrompt({
    now: Date.now,
    getOrganisations: () => ({
      orgs: orgFiles.listOrgs(),
      divisions: orgFiles.listDivisions().map(({ name, orgId = DEFAULT_ORG_ID }) => ({ name, orgId })),
      agents: Array.from(agentManager.agents, ({ config }) => config),
    }),
    getActiveOrgId,
    listSkills: () => skillManager.getAll(),
    getAgentsFolder: () => accounts.getAccountTarvioPath('agents'),
    getOrbsFolder: () => join(accounts.getAccountUserDataRoot(), 'orbs'),
  })
  const tarvioEngine: TarvioEngine = new TarvioEngine({
    ...common,
    providerManager,
    completionTransport,
    tools,
    systemPrompt,
    memory: chatMemory,
    media: new MediaInToolOutput({ homeFolder: homedir(), accountFolder: () => accounts.getAccountUserDataRoot() }),
    pushToOverlay,
    afterTurn: (turn) => void factExtraction.learnFromTurn(turn),
    logError,
  })
  const chatHistory = new ChatHistory({
    accounts,
    engine: tarvioEngine,
    chatMemory,
    now: Date.now,
    log: frame.logMain,
  })
  return { tarvioEngine, spawnPlans, chatMemory, chatModels, chatHistory, factExtraction, userFacts }
}
