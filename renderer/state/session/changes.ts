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

/** Only this message of a tab can be in the writing. Notes of the system may stand below it. */
export function latestAnswerAt(messages: readonly TabMessage[]): number {
  return messages.findLastIndex(({ role }) => role !== 'system')
}

export function settledMessages({ messages }: SessionTab, liveAnswers: SessionState['liveAnswers']): TabMessage[] {
  const at = latestAnswerAt(messages)
  const answer = messages[at]
  const content = answer && liveAnswers[answer.id]
  return !answer || content === undefined ? messages : messages.with(at, { ...answer, content })
}

export function withoutAnswerOf({ messages }: SessionTab, liveAnswers: SessionState['liveAnswers']) {
  const answer = messages[latestAnswerAt(messages)]
  if (!answer || !(answer.id in liveAnswers)) return liveAnswers
  const { [answer.id]: _settled, ...others } = liveAnswers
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
