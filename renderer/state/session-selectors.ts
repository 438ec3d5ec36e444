/** What several views read of the session store. Each costs the same however long the conversation is. */
import type { SessionState } from './session-store-types.ts'
import type { SessionTab, TabMessage } from './session-tab.ts'

export function activeTab({ tabs, activeTabId }: Pick<SessionState, 'tabs' | 'activeTabId'>): SessionTab | undefined {
  return tabs.find(({ id }) => id === activeTabId)
}

/**
 * What a message says now: `useSessionStore(messageText(message))` draws a view anew with each piece of an answer, and no
 * other view.
 */
export function messageText({ id, content }: Pick<TabMessage, 'id' | 'content'>) {
  return ({ liveAnswers }: Pick<SessionState, 'liveAnswers'>): string => liveAnswers[id] ?? content
}
