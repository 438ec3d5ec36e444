/** A chat tab of the overlay, as the session store keeps it. */
import type { ChatMessageRecord, PlanProposal, TabStatus, TokenUsage, UsageCounter } from '../../window-bridge/chat.ts'
import type { MediaType } from '../../window-bridge/media.ts'
import type { BrowserTab, TabAttachment } from '../../window-bridge/prompt-context.ts'

/** `build` is served like `chat`; the other three run a coding CLI of this computer. */
export type ChatMode = 'chat' | 'build' | 'code' | 'codex' | 'gemini'

/** A picture, recording or film that a tool made. */
export type ToolMedia = { id: string; type: MediaType; name: string; path: string; mimeType: string; dataUrl?: string }

export type MessageAttachment = TabAttachment | ToolMedia

type ConnectedWindow = { name: string; iconBase64: string | null }
type ConnectedTab = Omit<BrowserTab, 'tabId'>

/** An earlier version of a user's message, with all that followed it. */
type MessageBranch = { content: string; continuation: TabMessage[] }

/** Messages are never changed in place: a new record stands for a changed message. */
export type TabMessage = Omit<ChatMessageRecord, 'attachments' | 'connectedWindows' | 'branches'> & {
  toolInput?: Record<string, unknown>
  toolStatus?: 'running' | 'completed'
  attachments?: MessageAttachment[]
  connectedWindows?: ConnectedWindow[]
  branches?: MessageBranch[]
  /** Which version of a user's message is shown. The number of its `branches` stands for the newest, not among them. */
  activeBranch?: number

  // These are of the page alone and are not stored.
  connectedTabs?: ConnectedTab[]
  /** An agent has told it, and the model that answers here has not heard it. */
  isNews?: boolean
  /** How the run names the call of a tool card. */
  toolCall?: { id?: string; index?: number }
}

/** A tool waits until the user allows it. */
export type PermissionRequest = {
  questionId: string
  toolTitle: string
  toolDescription: string
  toolInput: Record<string, unknown>
  options: { optionId: string; kind: string; label: string }[]
}

export type RunResult = {
  totalCostUsd: number
  durationMs: number
  numTurns: number
  usage: TokenUsage
  sessionId: string
}

export type SessionTab = {
  /** Names the main process's session of the tab and its stored conversation too. */
  id: string
  /** What the engine or the coding CLI calls this chat, null while that is not known. See ARCHITECTURE.md. */
  claudeSessionId: string | null
  status: TabStatus
  activeRequestId: string | null
  /** A run has ended while the tab was out of view. */
  hasUnread: boolean
  /** The line under the conversation, such as "Thinking...". */
  currentActivity: string
  /** Oldest first. */
  permissionQueue: PermissionRequest[]
  /** Tools that were refused during the last run. */
  permissionDenied: { tools: unknown[] } | null
  /** They wait for the next prompt. */
  attachments: TabAttachment[]
  /** While an answer is being written, its text stands in the store's `liveAnswers`: read it with `messageText`. */
  messages: TabMessage[]
  title: string
  lastResult: RunResult | null
  cumulativeUsage: Partial<Record<UsageCounter, number>>
  /** These five are what the backend last told about its session. */
  sessionModel: string | null
  sessionTools: string[]
  sessionMcpServers: unknown[]
  sessionVersion: string | null
  queuedPrompts: string[]
  workingDirectory: string
  /** The user chose the folder, or the first prompt settled it. */
  hasChosenDirectory: boolean
  additionalDirs: string[]
  planMode: 'execute' | 'plan'
  /** Waits for the user's decision. */
  pendingPlan: PlanProposal | null
  /** Chosen while this tab was active, or last asked in it; it returns with the tab. */
  preferredModel: string | null
  /** The chat mode that the tab was last set to or sent in; absent on a new tab. */
  lastHandledChatMode?: ChatMode
  /** In which its latest prompt was sent, whatever the user has chosen for the next one. */
  askedChatMode?: ChatMode
  /**
   * In this tab the user describes an orb, beginning after the message of this id; null: with the first. While the tab is in mode
   * `build`, its prompts are about the orb.
   */
  orbWishAfter?: string | null
  /** Returns when the orb is there, or is wanted no more. */
  chatModeBeforeOrb?: ChatMode
  /** The backend has not seen the conversation yet, which was reopened from storage or had with another one. */
  needsContextRecovery?: boolean
  /**
   * The prompts that the main chat engine remembers, where it began later than the conversation. Elsewhere it knows them all.
   */
  rememberedPrompts?: readonly string[]
  /** Of which the main chat engine has not heard, as a coding CLI was asked. */
  promptsOfClis?: readonly string[]
  /** Reopened in the middle of an answer, a piece of which nobody noted. */
  hasMissedText?: boolean
  /** The coding CLI has not heard of the latest prompt yet: what ends until then is an earlier run, such as a stopped one. */
  isCliStarting?: boolean
  /** Cleared in the middle of an answer, of which the rest is not shown. */
  isAnswerUnwanted?: boolean
}

export const DEFAULT_TAB_TITLE = 'New Tab'

/** A tab that the main process knows nothing of yet. */
export function makeLocalTab(fields: Partial<SessionTab> = {}): SessionTab {
  return {
    id: crypto.randomUUID(),
    claudeSessionId: null,
    status: 'idle',
    activeRequestId: null,
    hasUnread: false,
    currentActivity: '',
    permissionQueue: [],
    permissionDenied: null,
    attachments: [],
    messages: [],
    title: DEFAULT_TAB_TITLE,
    lastResult: null,
    cumulativeUsage: {},
    sessionModel: null,
    sessionTools: [],
    sessionMcpServers: [],
    sessionVersion: null,
    queuedPrompts: [],
    workingDirectory: '~',
    hasChosenDirectory: false,
    additionalDirs: [],
    planMode: 'execute',
    pendingPlan: null,
    preferredModel: null,
    ...fields,
  }
}

/** What the user sent with a message, for sending it again. */
export function sentFiles({ attachments = [] }: TabMessage): TabAttachment[] {
  return attachments.filter((file): file is TabAttachment => file.type === 'image' || file.type === 'file')
}

/** By this, the main process knows a prompt and its version. */
export const versionId = ({ id, activeBranch = 0 }: TabMessage) => `${id}/${activeBranch}`

export function isBusy({ status }: Pick<SessionTab, 'status'>): boolean {
  return status === 'connecting' || status === 'running'
}
