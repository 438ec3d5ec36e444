/**
 * Keeps the conversations of the tabs in the main process's database. A message is sent when it has changed and only then;
 * while an answer is being written, a few times a second.
 */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { SessionTab, TabMessage } from '../session-tab.ts'
import { findTab, type SessionAccess, settledMessages } from './changes.ts'

const SAVE_INTERVAL_MS = 400

type Bridge = Pick<TarvioBridge, 'chatSaveConversation' | 'chatSaveMessage'>

export class ConversationSaver {
  readonly #access: SessionAccess
  readonly #bridge: Bridge
  /** Messages never change in place, so a record that was stored once is stored for good. */
  readonly #stored = new WeakSet<TabMessage>()
  /** What the stored record of each conversation says, by tab. */
  readonly #storedFacts = new Map<string, string>()
  /** By tab, while its next saving must wait. */
  readonly #waiting = new Map<string, { timer: ReturnType<typeof setTimeout>; isWanted: boolean }>()

  constructor(access: SessionAccess, bridge: Bridge) {
    this.#access = access
    this.#bridge = bridge
  }

  /** For messages that come from the database. */
  markStored(messages: readonly TabMessage[]): void {
    for (const message of messages) this.#stored.add(message)
  }

  /** Stores what has changed in a tab: soon, or now where nothing may follow. */
  persistTabTail(tabId: string, when: 'soon' | 'now' = 'soon'): void {
    const waiting = this.#waiting.get(tabId)
    if (waiting && when === 'soon') {
      waiting.isWanted = true
      return
    }
    clearTimeout(waiting?.timer)
    const timer = setTimeout(() => {
      const isWanted = this.#waiting.get(tabId)?.isWanted
      this.#waiting.delete(tabId)
      if (isWanted) this.persistTabTail(tabId)
    }, SAVE_INTERVAL_MS)
    this.#waiting.set(tabId, { timer, isWanted: false })
    this.#save(tabId)
  }

  persistAll = (): void => {
    for (const { id } of this.#access.getState().tabs) this.#save(id)
  }

  #save(tabId: string): void {
    const tab = findTab(this.#access, tabId)
    if (!tab?.messages.length) return
    const shown = settledMessages(tab, this.#access.getState().liveAnswers)
    const changed = shown.filter((message) => !this.#stored.has(message))
    // Whoever only reads an old conversation leaves it as it was.
    if (changed.length || this.#storedFacts.has(tabId)) this.#persistConversation(tab)
    for (const message of changed) {
      this.#stored.add(message)
      this.#bridge.chatSaveMessage(tabId, message).catch((error) => {
        this.#stored.delete(message)
        console.warn('[chat-store] chatSaveMessage failed', error)
      })
    }
  }

  /** The database itself notes when a message was added. */
  #persistConversation({ id, title, sessionModel, messages }: SessionTab): void {
    const facts = JSON.stringify([title, sessionModel])
    if (this.#storedFacts.get(id) === facts) return
    this.#storedFacts.set(id, facts)
    const now = Date.now()
    const conversation = {
      id,
      title: title || null,
      model: sessionModel,
      createdAt: messages[0]?.timestamp ?? now,
      updatedAt: now,
    }
    this.#bridge.chatSaveConversation(conversation).catch((error) => {
      this.#storedFacts.delete(id)
      console.warn('[chat-store] chatSaveConversation failed', error)
    })
  }
}
