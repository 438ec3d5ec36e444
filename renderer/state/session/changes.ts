/** How the parts of the session store read and change it. */
import type { StoreApi } from 'zustand'
import type { SessionState } from '../session-store-types.ts'
import type { SessionTab, TabMessage } from '../session-tab.ts'

export type SessionAccess = Pick<StoreApi<SessionState>, 'getState' | 'setState'>

type TabChange = (tab: SessionTab) => Partial<SessionTab>

/**
 * Changes one tab, and other fields with it. An answer that is being written goes into its message first, so whatever
 * happens in a tab comes after the text before it. Nothing happens to a tab that was closed.
 */
export function changeTab(
  { setState }: SessionAccess,
  tabId: string,
  change: TabChange,
  alsoChange: Partial<SessionState> = {},
): void {
  setState((state) => {
    const index = state.tabs.findIndex(({ id }) => id === tabId)
    const tab = state.tabs[index]
    if (!tab) return alsoChange
    const settled = { ...tab, messages: settledMessages(tab, state.liveAnswers) }
    return {
      tabs: state.tabs.with(index, { ...settled, ...change(settled) }),
      liveAnswers: withoutAnswerOf(tab, state.liveAnswers),
      ...alsoChange,
    }
  })
}

export function changeActiveTab(access: SessionAccess, change: TabChange, alsoChange?: Partial<SessionState>): void {
  changeTab(access, access.getState().activeTabId, change, alsoChange)
}

/** Only the last message of a tab can be in the writing. */
export function settledMessages({ messages }: SessionTab, liveAnswers: SessionState['liveAnswers']): TabMessage[] {
  const last = messages.at(-1)
  const content = last && liveAnswers[last.id]
  return !last || content === undefined ? messages : messages.with(-1, { ...last, content })
}

export function withoutAnswerOf({ messages }: SessionTab, liveAnswers: SessionState['liveAnswers']) {
  const last = messages.at(-1)
  if (!last || !(last.id in liveAnswers)) return liveAnswers
  const { [last.id]: _settled, ...others } = liveAnswers
  return others
}

export function findTab({ getState }: SessionAccess, tabId: string): SessionTab | undefined {
  return getState().tabs.find(({ id }) => id === tabId)
}

/** Where a tab's runs work. */
export function workingFolder({ staticInfo }: Pick<SessionState, 'staticInfo'>, tab: SessionTab): string {
  return tab.hasChosenDirectory ? tab.workingDirectory : (staticInfo?.homePath ?? tab.workingDirectory)
}

export function newMessage(role: TabMessage['role'], content: string, fields: Partial<TabMessage> = {}): TabMessage {
  return { id: `msg-${crypto.randomUUID()}`, role, content, timestamp: Date.now(), ...fields }
}
