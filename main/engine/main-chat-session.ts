/** The conversation of one chat tab, as the engine holds it and as its file keeps it. */
import type {
  AssistantMode,
  ChatDocumentAttachment,
  ChatImageAttachment,
  PromptPlace,
  TabHealth,
} from '../../window-bridge/chat.ts'

export type StoredToolCall = {
  id: string
  type: 'function'
  /** `arguments` is JSON text as the model wrote it, which may be cut off or no JSON at all. */
  function: { name: string; arguments: string }
  /** What the service gave with the call and wants to see again. */
  extra_content?: object
}

/** Never changed once it stands in a session, so whatever is worked out from a message can be kept beside it. */
export type MainChatMessage = Readonly<{
  role: 'user' | 'assistant' | 'tool' | 'system'
  /** null when a round of the model brought only tool calls. */
  content: string | null
  timestamp: number
  /** Of a prompt that a page sent. */
  place?: PromptPlace
  /** Of the assistant. */
  tool_calls?: StoredToolCall[]
  /** Of a tool: the call that it answers. */
  tool_call_id?: string
  /** What the user sent, or what a tool made; a tool's screenshot is named "screenshot". */
  imageAttachments?: ChatImageAttachment[]
  documentAttachments?: ChatDocumentAttachment[]
}>

/** A connected app, with the access that the fallback tools of Gmail and Classroom need. */
export type ConnectedContext = {
  id: string
  name: string
  provider: string
  accessToken: string | null
  refreshToken: string | null
  userEmail: string | null
}

export type MainChatSession = {
  readonly tabId: string
  /** The engine's own name of the chat: names the session's file, and is the `sessionId` of its events. See ARCHITECTURE.md. */
  readonly conversationId: string
  readonly createdAt: number
  /** Oldest first; only ever added to. */
  readonly messages: MainChatMessage[]
  status: TabHealth['status']
  /** From the moment a prompt is accepted until its turn has ended; the three fields below exist just as long. */
  isRunning: boolean
  abortController: AbortController | null
  /** Aborted when the tab is closed: what a tool brings later reaches nobody. */
  closed: AbortController
  activeRequestId: string | null
  /** What the tab was told since the last complete message of the model. */
  answerSoFar: string
  /** The folder that the user chose for the tab. */
  projectPath: string | null
  /** What the user chose, not what a turn with pictures may run on instead. */
  model: string | null
  assistantMode: AssistantMode
  connectedConnectors: ConnectedContext[]
}
