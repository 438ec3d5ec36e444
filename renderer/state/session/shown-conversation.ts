/**
 * The database keeps all that was ever said in a conversation, and each wording of an edited message beside the earlier ones.
 * This finds the conversation in it as its tab showed it: each message has the version that its newest row names.
 */
import { commonId, idInPage } from '../../../window-bridge/stored-message-ids.ts'
import type { TabMessage } from '../session-tab.ts'

/** `rows` are all of the conversation, or its newest, in the order in which they were written. */
export function shownConversation(conversationId: string, rows: TabMessage[]): TabMessage[] {
  if (!rows.some(hasVersions)) return rows
  const idOf = ({ id }: TabMessage) => commonId(conversationId, id)
  const newestRows = new Map(rows.map((row) => [idOf(row), row]))
  const edited = [...newestRows.values()].filter(hasVersions)
  const hidden = hiddenIds(edited, newestRows, idOf)
  /** They stand right after their message, wherever their rows are. */
  const followers = new Set(edited.flatMap((message) => shownContinuation(message).map(idOf)))

  const shown: TabMessage[] = []
  const shownFollowers = new Set<string>()
  const show = (message: TabMessage) => {
    shown.push(hasVersions(message) ? { ...message, id: idInPage(conversationId, message.id) } : message)
    for (const follower of shownContinuation(message)) {
      const id = idOf(follower)
      const row = newestRows.get(id)
      // A note without a row was withdrawn. The row of another message is among the older ones that are still to come.
      const isWithdrawn = !row && follower.role === 'system'
      if (hidden.has(id) || shownFollowers.has(id) || isWithdrawn) continue
      shownFollowers.add(id)
      show(row ?? follower)
    }
  }
  for (const row of rows) {
    const id = idOf(row)
    if (!hidden.has(id) && !followers.has(id)) show(row)
  }
  return shown
}

const hasVersions = ({ branches }: TabMessage) => branches !== undefined

/** What followed the shown version when it was last left; all that came later stands in rows alone. */
function shownContinuation({ branches = [], activeBranch = branches.length }: TabMessage): TabMessage[] {
  return branches[activeBranch]?.continuation ?? []
}

/** Of all that followed other versions than those shown. */
function hiddenIds(
  edited: TabMessage[],
  newestRows: ReadonlyMap<string, TabMessage>,
  idOf: (message: TabMessage) => string,
): ReadonlySet<string> {
  const hidden = new Set<string>()
  const hide = (message: TabMessage) => {
    const id = idOf(message)
    const row = hidden.has(id) ? undefined : newestRows.get(id)
    hidden.add(id)
    for (const { branches = [] } of row ? [message, row] : [message]) {
      for (const { continuation } of branches) continuation.forEach(hide)
    }
  }
  for (const message of edited) {
    const shown = shownContinuation(message)
    const shownIds = new Set(shown.map(idOf)) // earlier versions of the app kept some versions twice
    for (const { continuation } of message.branches ?? []) {
      if (continuation !== shown) continuation.filter((other) => !shownIds.has(idOf(other))).forEach(hide)
    }
  }
  return hidden
}
