/*
 * Builds the functions through which a page runs its chat tabs, reopens sessions and stores
 * conversations. Calls that take one record on their channel are mostly packed from separate
 * arguments, the others forward theirs as they come. A prompt's promise only tells that the turn
 * is over; its course arrives through `onEvent`, so a page should subscribe before it sends.
 */
import { type BridgeTransport, withoutWaiting } from './bridge-transport.ts'
import type { PromptOptions, PromptRequest, ShownEnd } from './chat.ts'

export type ChatBridge = ReturnType<typeof createChatBridge>

export function createChatBridge({ request, packingRequest, subscription }: BridgeTransport) {
  const createSession = request('tarvio:create-session', 1)
  const closeTab = request('tarvio:close-tab', 1)
  // Used for a prompt and for a retry, so both cross in the same form. The transport leaves out
  // undefined fields of this record only; it does not look inside `options`.
  const promptRecord = (tabId: string, requestId: string, options: PromptOptions): PromptRequest => ({
    tabId,
    requestId,
    options,
  })

  return {
    start: request('tarvio:start', 0),
    createTab: request('tarvio:create-tab', 0),
    createSession,
    prompt: packingRequest('tarvio:prompt', promptRecord),
    sendMessage: request('tarvio:send-message', 3),
    cancel: request('tarvio:cancel', 1),
    stopTab: request('tarvio:stop-tab', 1),
    abort: request('tarvio:abort', 1),
    stopAutomation: request('tarvio:stop-automation', 0),
    retry: packingRequest('tarvio:retry', promptRecord),
    status: request('tarvio:status', 0),
    tabHealth: request('tarvio:tab-health', 0),
    closeTab,
    deleteSession: request('tarvio:delete-session', 1),
    restoreSession: packingRequest('tarvio:restore-session', (tabId: string, sessionId: string, shown?: ShownEnd) => ({
      tabId,
      sessionId,
      ...(shown && { shown }),
    })),
    respondPermission: packingRequest(
      'tarvio:respond-permission',
      (tabId: string, questionId: string, optionId: string) => ({ tabId, questionId, optionId }),
    ),
    initSession(tabId: string): void {
      // The page gets no promise here. One that must know when the session exists awaits
      // `createSession`, which uses the same channel.
      withoutWaiting(createSession(tabId))
    },
    /** Of the coding CLIs, too. The new session is made even when the old one could not be deleted. */
    resetTabSession(tabId: string): void {
      // The order matters: `finally` starts the new session only after the closing has settled, so
      // the two requests for one tab never overlap. A failed closing still reaches the console,
      // unless creating fails as well; then that error takes its place.
      withoutWaiting(closeTab(tabId).finally(() => createSession(tabId)))
    },
    listSessions: request('tarvio:list-sessions', 1),
    loadSession: packingRequest('tarvio:load-session', (sessionId: string, projectPath?: string) => ({
      sessionId,
      projectPath,
    })),
    getDiagnostics: request('tarvio:get-diagnostics', 0),
    /** Does nothing, and stands here for the pages that call it. */
    setPermissionMode(): void {},
    setChatMode: request('tarvio:set-chat-mode', 1),
    dashboardPromptMain: request('tarvio:dashboard-prompt-main', 1),

    chatSaveMessage: request('tarvio:chat-save-message', 2),
    chatGetMessages: request('tarvio:chat-get-messages', 2),
    chatSaveConversation: request('tarvio:chat-save-conversation', 1),
    chatGetConversation: request('tarvio:chat-get-conversation', 1),
    chatListConversations: request('tarvio:chat-list-conversations', 1),
    chatDeleteConversation: request('tarvio:chat-delete-conversation', 1),
    chatUpdateConversationTitle: request('tarvio:chat-update-conversation-title', 2),

    onEvent: subscription('tarvio:event'),
    onError: subscription('tarvio:enriched-error'),
    onTabStatusChange: subscription('tarvio:tab-status-change'),
  }
}
