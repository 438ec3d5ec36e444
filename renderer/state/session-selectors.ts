/** What several views read of the session store. Each costs the same however long the conversation is. */
import type { PanelState, SessionState } from './session-store-types.ts'
import { isBusy, type SessionTab, type TabMessage } from './session-tab.ts'

export function activeTab({ tabs, activeTabId }: Pick<SessionState, 'tabs' | 'activeTabId'>): SessionTab | undefined {
  return tabs.find(({ id }) => id === activeTabId)
}

export function isActiveTabBusy(state: Pick<SessionState, 'tabs' | 'activeTabId'>): boolean {
  const tab = activeTab(state)
  return tab !== undefined && isBusy(tab)
}

export type PanelName = 'dashboard' | 'browser' | 'skills' | 'connectors' | 'orb'

/** The panel that stands above the chat card. */
export function openPanel(state: PanelState): PanelName | null {
  if (state.marketplaceOpen) return 'dashboard'
  if (state.browserPanelOpen) return 'browser'
  if (state.skillsMarketplaceOpen) return 'skills'
  if (state.connectorMarketplaceOpen) return 'connectors'
  return state.orbManagerOpen ? 'orb' : null
}

/**
 * What a message says now: `useSessionStore(messageText(message))` draws a view anew with each piece of an answer, and no
 * other view.
 */
export function messageText({ id, content }: Pick<TabMessage, 'id' | 'content'>) {
  return ({ liveAnswers }: Pick<SessionState, 'liveAnswers'>): string => liveAnswers[id] ?? content
}
