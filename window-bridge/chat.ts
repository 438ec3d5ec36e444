/**
 * What crosses for the chat tabs: the prompt that a page sends, the events in which every run answers, whoever serves it,
 * and the conversations that the pages keep and reopen.
 */
import type { TraceAction } from './automation-traces.ts'
import type { MediaType } from './media.ts'

// ---- a prompt

export type AssistantMode = 'chat' | 'code' | 'agent'

export type ChatImageAttachment = { name: string; dataUrl: string }
export type ChatDocumentAttachment = { name: string; mimeType: string; extractedText: string }
export type PromptAttachment =
  ({ type: 'image' } & Partial<ChatImageAttachment>) | ({ type: 'document' } & Partial<ChatDocumentAttachment>)

/** How a reopened conversation ends in its tab. The place of the last prompt names it; the answer may be half of one. */
export type ShownEnd = { lastPrompt: string; lastAnswer: string }

/**
 * Where a prompt stands in its tab. One that was edited, or is sent again, stands where the earlier one stood, which the model
 * is then told of no more.
 */
export type PromptPlace = {
  /** Of the user's message in its present version. */
  id: string
  /** The prompt before it, of those that were not sent to a coding CLI; null for the first of the tab. */
  after: string | null
}

export type PromptOptions = {
  /** Everything the model shall read: context blocks, notes on attachments, and what the user typed. */
  prompt: string
  /** The engine's own choice when absent. */
  model?: string
  projectPath?: string
  assistantMode?: AssistantMode
  imageAttachments?: ChatImageAttachment[]
  attachments?: PromptAttachment[]
  /** Without one, it follows all that was said in the tab. */
  place?: PromptPlace
  /** These two ride along unread. */
  sessionId?: string
  addDirs?: string[]
}

export type PromptRequest = { tabId: string; requestId: string; options: PromptOptions }

// ---- how a run reports

export const USAGE_COUNTERS = [
  'input_tokens',
  'output_tokens',
  'total_tokens',
  'cache_read_input_tokens',
  'cache_creation_input_tokens',
] as const
export type UsageCounter = (typeof USAGE_COUNTERS)[number]

/** Counts that the provider did not tell are absent. */
export type TokenUsage = Partial<Record<UsageCounter, number>> & { service_tier?: string }

export type AssistantContentBlock =
  { type: 'text'; text: string } | { type: 'tool_use'; id: string; name: string; input: Record<string, unknown> }

/** The complete assistant message of one model round. */
export type AssistantPayload = {
  model: string
  id: string
  role: 'assistant'
  content: AssistantContentBlock[]
  stop_reason: 'tool_use' | 'stop'
  /** Of all rounds of the turn so far. */
  usage: TokenUsage
}

/** A picture, recording or film that a tool made; `path` when it lies on disk. */
export type ToolAttachment = { type: MediaType; name: string; mimeType: string; dataUrl: string; path?: string }

type PermissionOption = { id: string; label: string; kind: string }

export type PlanProposal = {
  id: string
  planMarkdown: string
  authorModel: string
  authorChatMode: string
  proposedAt: number
  toolUseId: string
  source: string
}

/** One step of a run in a chat tab. Exactly one `task_complete`, `error` or `session_dead` ends a run. */
export type NormalizedEvent =
  | {
      type: 'session_init'
      sessionId: string
      tools: string[]
      /** "auto" when none was chosen. */
      model: string
      mcpServers: unknown[]
      skills: unknown[]
      version: string
      /** False at the start of a run; true only tells the facts anew. */
      isWarmup: boolean
    }
  /** The next piece of the answer, not all of it so far. */
  | { type: 'text_chunk'; text: string }
  | { type: 'tool_call'; toolName: string; toolId: string; index: number }
  /** The next piece of the call's argument text. */
  | { type: 'tool_call_update'; toolId: string; partialInput: string }
  | {
      type: 'tool_call_complete'
      index: number
      result?: string
      /** Told where the result doesn't tell it. */
      hasFailed?: true
      attachments?: ToolAttachment[]
    }
  | { type: 'task_update'; message: AssistantPayload }
  | {
      type: 'task_complete'
      result: string
      costUsd: number
      durationMs: number
      numTurns: number
      usage: TokenUsage
      sessionId: string
      /** Names of tools. */
      permissionDenials?: string[]
    }
  /** `isError` is false when the user cancelled the run. */
  | { type: 'error'; message: string; isError: boolean; sessionId?: string }
  | { type: 'automation_trace'; source: string; traceId: string; tracePath: string; summary: string }
  /** The process that served the run has ended without a result. */
  | { type: 'session_dead'; exitCode: number | null; signal: string | null; stderrTail: string[] }
  | {
      type: 'permission_request'
      questionId: string
      toolName: string
      toolDescription: string
      toolInput: Record<string, unknown>
      options: PermissionOption[]
    }
  | { type: 'plan_proposed'; plan: PlanProposal }
  | { type: 'plan_resolved' }
  | {
      type: 'cua_step_progress'
      toolName: 'control_screen' | 'control_browser'
      data: { stepNumber: number; actions: TraceAction[]; success: boolean; verified: unknown; error?: string | null }
    }
  | { type: 'rate_limit'; status: string; rateLimitType: string; resetsAt: number }

export type NormalizedEventType = NormalizedEvent['type']
export type EventOfType<Type extends NormalizedEventType> = Extract<NormalizedEvent, { type: Type }>

/** Follows the `error` event of a run that failed. */
export type EnrichedError = {
  message: string
  stderrTail: string[]
  exitCode: number | null
  elapsedMs: number
  toolCallCount: number
}

/** How a tab stands, as the pages show it. */
export type TabStatus = 'idle' | 'connecting' | 'running' | 'completed' | 'failed' | 'dead'

export type TabHealth = {
  tabId: string
  status: 'idle' | 'running' | 'completed' | 'failed'
  activeRequestId: string | null
  /** The engine's conversation id. */
  claudeSessionId: string
  /** A turn is starting or running. */
  alive: boolean
}
export type TabHealthReport = { tabs: TabHealth[]; queueDepth: number }

export type StopAutomationResult = {
  ok: true
  automationAborts: number
  engineAborts: number
  controlComputerAborted: boolean
}

export type RuntimeInfo = {
  version: string
  auth: { authMethod?: string; email?: string; name?: string; pictureUrl?: string }
  mcpServers: unknown[]
  projectPath: string
  homePath: string
  ghostMode: boolean
}

// ---- conversations that the pages keep; their id is the tab's

export type ChatConversation = {
  /** The id of its tab, not the engine's name of the chat. See ARCHITECTURE.md. */
  id: string
  title: string | null
  model: string | null
  createdAt: number
  updatedAt: number
  /** In which it works, once that is settled. */
  folder?: string
}

/** A message as a tab shows it. The last fields are the pages' own and come back as they were given. */
export type ChatMessageRecord = {
  id: string
  role: 'user' | 'assistant' | 'tool' | 'system'
  content: string
  timestamp: number
  toolName?: string
  toolInput?: unknown
  toolStatus?: string
  attachments?: unknown[]
  connectedWindows?: unknown[]
  branches?: unknown[]
  activeBranch?: number
  /** Belongs to a run that has not ended; when nothing is at work any more, it was cut off. */
  isUnfinished?: boolean
  /** A plan that the user approved: whoever takes the conversation over is told all of it. */
  isPlan?: boolean
  /** No longer part of the conversation. It stays stored, and nobody gets it back. */
  isWithdrawn?: boolean
}

// ---- conversations that the engine keeps; their id is the `sessionId` of its events

export type SessionSummary = {
  sessionId: string
  /** The last part of the project's folder. */
  slug: string | null
  firstMessage: string | null
  /** ISO 8601. */
  lastTimestamp: string
  /** Bytes. */
  size: number
}

export type SessionTimelineEntry = {
  role: 'user' | 'assistant' | 'tool' | 'system'
  content: string
  toolName?: string
  timestamp: number
}

// ---- the channels

export type ChatRequests = {
  'tarvio:start': () => RuntimeInfo
  'tarvio:create-tab': () => { tabId: string }
  'tarvio:create-session': (tabId: string) => void
  'tarvio:delete-session': (tabId: string) => void
  'tarvio:close-tab': (tabId: string) => void
  /** These three answer when the turn has ended; how it went is told by its events. */
  'tarvio:prompt': (request: PromptRequest) => void
  'tarvio:retry': (request: PromptRequest) => void
  'tarvio:send-message': (text: string, tabId: string, model?: string) => void
  'tarvio:cancel': (tabId: string) => boolean
  'tarvio:stop-tab': (tabId: string) => boolean
  'tarvio:abort': (tabId: string) => void
  'tarvio:stop-automation': () => StopAutomationResult
  'tarvio:status': () => TabHealthReport
  'tarvio:tab-health': () => TabHealthReport
  'tarvio:respond-permission': (answer: { tabId: string; questionId: string; optionId: string }) => boolean
  'tarvio:set-chat-mode': (chatMode: string) => void

  'tarvio:restore-session': (session: { tabId: string; sessionId: string; shown?: ShownEnd }) => boolean
  'tarvio:list-sessions': (projectPath?: string) => SessionSummary[]
  'tarvio:load-session': (session: { sessionId: string; projectPath?: string }) => SessionTimelineEntry[]

  'tarvio:chat-save-message': (conversationId: string, message: ChatMessageRecord) => void
  /** All, or only the `latest` with what leads up to them from the prompt before. */
  'tarvio:chat-get-messages': (conversationId: string, latest?: number) => ChatMessageRecord[]
  'tarvio:chat-save-conversation': (conversation: ChatConversation) => void
  'tarvio:chat-get-conversation': (id: string) => ChatConversation | null
  'tarvio:chat-list-conversations': (limit?: number) => ChatConversation[]
  'tarvio:chat-delete-conversation': (id: string) => void
  'tarvio:chat-update-conversation-title': (id: string, title: string) => void
}

export type ChatMessages = {
  'tarvio:init-session': [tabId: string]
  'tarvio:reset-tab-session': [tabId: string]
}

export type ChatPushes = {
  'tarvio:event': [tabId: string, event: NormalizedEvent]
  'tarvio:enriched-error': [tabId: string, error: EnrichedError]
  /** `note` says in the tab why it works although nobody has written there. */
  'tarvio:tab-status-change': [tabId: string, status: TabStatus, note?: string]
  'tarvio:memory-imported': [imported: { topics: number; at: number }]
}
