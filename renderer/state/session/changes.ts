/** How the parts of the session store read and change it. */
import type { StoreApi } from 'zustand'
import type { SessionState } from '../session-store-types.ts'
import type { SessionTab, TabMessage } from '../session-tab.ts'

export type SessionAccess = Pick<StoreApi<SessionState>, 'getState' | 'setState'>

type TabChange = (tab: SessionTab) => Partial<SessionTab>

/** Of a message that is new: `changeTab` gives it its time. */
export const UNDATED = 0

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
    const changed = { ...settled, ...change(settled) }
    return {
      tabs: state.tabs.with(index, { ...changed, messages: dated(changed.messages, settled.messages) }),
      liveAnswers: withoutAnswerOf(tab, state.liveAnswers),
      ...alsoChange,
    }
  })
}

/** Messages are stored by their time, so a new one is younger than all before it, even when the clock was set back. */
function dated(messages: TabMessage[], before: readonly TabMessage[]): TabMessage[] {
  const newAt = messages.findLastIndex(({ timestamp }) => timestamp !== UNDATED) + 1
  if (newAt === messages.length) return messages
  const earlier = [...before, ...messages.slice(0, newAt)]
  const latest = earlier.reduce((time, { timestamp }) => Math.max(time, timestamp), 0)
  const first = Math.max(Date.now(), latest + 1)
  return messages.map((message, at) => (at < newAt ? message : { ...message, timestamp: first + at - newAt }))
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

/** Not just in the home folder. */
export function isInProject(state: Pick<SessionState, 'staticInfo'>, tab: SessionTab): boolean {
  return tab.hasChosenDirectory && !['~', state.staticInfo?.homePath].includes(tab.workingDirectory)
}

export function newMessage(role: TabMessage['role'], content: string, fields: Partial<TabMessage> = {}): TabMessage {
  return { id: `msg-${crypto.randomUUID()}`, role, content, timestamp: UNDATED, ...fields }
}
