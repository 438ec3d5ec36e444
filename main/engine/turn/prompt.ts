import type {
  AssistantMode,
  ChatDocumentAttachment,
  ChatImageAttachment,
  PromptPlace,
} from '../../../window-bridge/chat.ts'
import type { ExternalContext } from '../external-context.ts'
import type { ConnectedContext } from '../main-chat-session.ts'

/** What is asked of the main chat. Whatever is absent stays as it was in the tab. */
export type Prompt = {
  text: string
  tabId: string
  model?: string | null
  requestId?: string
  /** The working folder. */
  projectPath?: string
  assistantMode?: AssistantMode
  images?: ChatImageAttachment[]
  documents?: ChatDocumentAttachment[]
  place?: PromptPlace
  /** Where the request came from, when it was not typed in the tab. */
  externalContext?: ExternalContext
  /** Called with each tool that the model uses: from then on, the prompt may have done something. */
  onToolCall?: () => void
  /** Asks outside which apps are connected. The turn waits for it, but never long. */
  refreshConnectedApps?: () => Promise<unknown>
  getConnectedApps?: () => ConnectedContext[]
}
