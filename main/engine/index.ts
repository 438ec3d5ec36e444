/** What other subsystems use of the main chat. */

export type { BuiltinTool, ToolArguments, ToolOutput, ToolTurn } from './builtin-tool.ts'
export { ChatMemory } from './chat-memory.ts'
export { ChatModels } from './chat-models.ts'
export type { ChatPersistence, SavedChatSession } from './chat-persistence.ts'
export { DEFAULT_EXTERNAL_CONTEXT, type ExternalContext } from './external-context.ts'
export type { ConnectedContext, MainChatMessage, MainChatSession } from './main-chat-session.ts'
export { DESKTOP_AGENT_PROMPT } from './prompt/desktop-agent-prompt.ts'
export { type Organisations, SystemPrompt } from './prompt/system-prompt.ts'
export { type EndedTurn, TarvioEngine } from './tarvio-engine.ts'
export { ToolTable } from './tool-table.ts'
export type { Prompt } from './turn/prompt.ts'
