/** What other subsystems use of the main chat. */

export type { BuiltinTool, ToolArguments, ToolOutput, ToolTurn } from './builtin-tool.ts'
export { ChatMemory } from './chat-memory.ts'
export { ChatModels, SMALL_MODEL_BLOCKLIST } from './chat-models.ts'
export type { ChatPersistence, SavedChatSession } from './chat-persistence.ts'
export { answerChatRequests } from './chat-requests.ts'
export {
  DEFAULT_EXTERNAL_CONTEXT,
  type ExternalContext,
  externalTabId,
  isExternalContext,
} from './external-context.ts'
export { ChatHistory } from './history/chat-history.ts'
export { answerChatHistoryRequests } from './history/chat-history-requests.ts'
export type { ConnectedContext, MainChatMessage, MainChatSession } from './main-chat-session.ts'
export { DESKTOP_AGENT_PROMPT } from './prompt/desktop-agent-prompt.ts'
export { PLACES_IN_APP } from './prompt/guidance.ts'
export { type Organisations, SystemPrompt } from './prompt/system-prompt.ts'
export { type EndedTurn, TarvioEngine } from './tarvio-engine.ts'
export { ToolTable } from './tool-table.ts'
export type { Prompt } from './turn/prompt.ts'
export { FactExtraction } from './user-facts/fact-extraction.ts'
export { UserFacts } from './user-facts/user-facts.ts'
