/** The main chat with all that it works with. Tools, connected apps, agents and skills join it here as they come. */
import { homedir } from 'node:os'
import type { PushToPages } from '../window-bridge/messages.ts'
import { logError } from './app/log.ts'
import { type ChatToolDependencies, createChatTools } from './chat-tools.ts'
import { ChatMemory, ChatModels, SystemPrompt, TarvioEngine, ToolTable } from './engine/index.ts'
import type { createMemoryServices } from './memory-services.ts'
import type { createModelServices } from './model-services.ts'
import { MediaInToolOutput } from './model-text/media-in-tool-output.ts'

/**
 * Wires up the main chat: out of the app frame, the model services and the memory services it
 * makes the chat memory, the tool table and the system prompt, and hands them to one engine. The
 * memory is made first because the built-in tools take it as well, so they and the engine share
 * one instance. Connector tools, organisations and skills are answered with empty lists here.
 */
type Dependencies = Omit<ChatToolDependencies, 'chatMemory'> & {
  models: ReturnType<typeof createModelServices>
  memories: ReturnType<typeof createMemoryServices>
  pushToOverlay: PushToPages
}

export function createChatServices(dependencies: Dependencies) {
  const { frame, programs, models, memories, captureScreen, pushToOverlay } = dependencies
  const { accounts } = frame
  const { providerManager, completionTransport } = models
  const { memorySync, embedText } = memories
  const common = { now: Date.now, log: (message: string) => frame.log('TarvioEngine', message) }
  const chatMemory = new ChatMemory({ accounts, memorySync, embedText, ...common })
  const chatModels = new ChatModels({ providerManager, completionTransport })

  const builtinTools = createChatTools({ frame, programs, chatMemory, captureScreen })
  const tools = new ToolTable({ builtinTools, getConnectorTools: () => [] })

  const systemPrompt: SystemPrompt = new SystemPrompt({
    getOrganisations: () => ({ orgs: [], divisions: [], agents: [] }),
    // The engine is declared further down and takes this prompt itself, so it can be reached only
    // from inside a callback. A call before that constant is set would throw a ReferenceError.
    getActiveOrgId: () => tarvioEngine.getActiveOrgIdHint(),
    listSkillNames: () => [],
    getAgentsFolder: () => accounts.getAccountTarvioPath('agents'),
  })
  const tarvioEngine = new TarvioEngine({
    ...common,
    providerManager,
    completionTransport,
    tools,
    systemPrompt,
    memory: chatMemory,
    media: new MediaInToolOutput({ homeFolder: homedir(), accountFolder: () => accounts.getAccountUserDataRoot() }),
    pushToOverlay,
    afterTurn: () => {},
    logError,
  })
  return { tarvioEngine, chatMemory, chatModels }
}
