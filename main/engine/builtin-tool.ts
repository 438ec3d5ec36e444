/**
 * How a tool of the main chat is written. One of a connected app or an MCP server is a whole `BuiltinTool`. Of Tarvio's own
 * tools a subsystem writes only what carries them out and adds it in `main/services/chat-tools.ts`; what the model is told of them
 * stands in `tools/definitions`.
 *
 *   export function createTimerTool({ notify }: Dependencies) {
 *     return {
 *       async set_timer({ minutes }) { ... return { success: true } },
 *     } satisfies ToolExecutors
 *   }
 */
import type { NormalizedEvent, ToolAttachment } from '../../window-bridge/chat.ts'
import type { ExternalContext } from './external-context.ts'
import type { MainChatSession } from './main-chat-session.ts'

export type BuiltinTool = {
  /** What the model calls; in snake_case. */
  name: string
  /** Tells the model what the tool does, and when it must or must not use it. */
  description: string
  /** A JSON schema. Arguments that don't fit it reach the tool all the same: each reads what it gets with care. */
  parameters: ToolParameters
  execute(args: ToolArguments, turn: ToolTurn): Promise<ToolOutput> | ToolOutput
  /** For the log, when the tool is one of an MCP server. */
  mcpOwner?: { serverId: string; toolName: string }
}

type ToolParameters = {
  type: 'object'
  properties: Record<string, object>
  required: string[]
}

/** As the model meant them. */
export type ToolArguments = Record<string, unknown>

/**
 * Plain data, which the model reads as JSON, cut after 10,000 characters. What can be expected to fail is told as
 * `{ error: 'a sentence for the model' }`; what is thrown reaches the model as such a sentence too.
 * `__screenshot_dataUrl` and `__image_attachments` are taken out and shown; the model gets the pictures among them.
 */
export type ToolOutput = Record<string, unknown> & {
  __screenshot_dataUrl?: string
  __image_attachments?: ToolAttachment[]
}

/** The turn in which a tool is called. */
export type ToolTurn = {
  /** To read, not to change. */
  session: Readonly<MainChatSession>
  /** Where the request came from; null when it was typed in the tab. */
  externalContext: ExternalContext | null
  /** Fires when the user stops the turn. It waits for the tool to end, so whatever can take long should heed it. */
  signal: AbortSignal
  /** Reports to the tab. */
  emitEvent(event: NormalizedEvent): void
}
