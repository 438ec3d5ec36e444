/**
 * Keeps the conversations of the tabs in the main process's database. A message is sent when it has changed and only then;
 * while an answer is being written, a few times a second. What the database refuses, as with a full disk, is kept here and
 * tried again, also when its tab is closed.
 */
import { settle } from '../../../window-bridge/result.ts'
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import type { MessageAttachment, SessionTab, TabMessage, ToolMedia } from '../session-tab.ts'
import { findTab, type SessionAccess, settledMessages } from './changes.ts'

const SAVE_INTERVAL_MS = 400
const RETRY_INTERVAL_MS = 2_000

type Bridge = Pick<TarvioBridge, 'chatSaveConversation' | 'chatSaveMessage'>

type Save = {
  operation: keyof Bridge
  send: () => Promise<void>
  isUnderWay: boolean
}

export class ConversationSaver {
  readonly #access: SessionAccess
  readonly #bridge: Bridge
  /** Messages never change in place, so a record that was taken over once is done with. */
  readonly #known = new WeakSet<TabMessage>()
  /** What the latest record of each conversation says, by tab. */
  readonly #knownFacts = new Map<string, string>()
  /** All that is not stored yet, each message and each conversation in its newest form. */
  readonly #unstored = new Map<string, Save>()
  /** By tab, while its next saving must wait. */
  readonly #waiting = new Map<string, { timer: ReturnType<typeof setTimeout>; isWanted: boolean }>()
  /** While the database takes nothing: a refused save can hold up the whole app, so only one at a time is tried. */
  #retryTimer: ReturnType<typeof setTimeout> | undefined

  constructor(access: SessionAccess, bridge: Bridge) {
    this.#access = access
    this.#bridge = bridge
  }

  /** For messages that come from the database. */
  markStored(messages: readonly TabMessage[]): void {
    for (const message of messages) this.#known.add(message)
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
    this.#takeOver(tabId)
    if (!this.#retryTimer) this.#sendAll()
    else if (when === 'now') this.#sendNext()
  }

  /** For a message that no tab shows any more. */
  persistMessage(tabId: string, message: TabMessage): void {
    this.#takeOverMessage(tabId, message)
    if (!this.#retryTimer) this.#sendAll()
  }

  persistAll = (): void => {
    for (const { id } of this.#access.getState().tabs) this.#takeOver(id)
    this.#sendAll()
  }

  #takeOver(tabId: string): void {
    const tab = findTab(this.#access, tabId)
    if (!tab?.messages.length) return
    const shown = settledMessages(tab, this.#access.getState().liveAnswers)
    const changed = shown.filter((message) => !this.#known.has(message))
    // Whoever only reads an old conversation leaves it as it was.
    if (changed.length || this.#knownFacts.has(tabId)) this.#takeOverConversation(tab)
    for (const message of changed) this.#takeOverMessage(tabId, message)
  }

  #takeOverMessage(tabId: string, message: TabMessage): void {
    this.#known.add(message)
    const send = () => this.#bridge.chatSaveMessage(tabId, withoutFilms(message))
    this.#unstored.set(`${tabId}/${message.id}`, { operation: 'chatSaveMessage', send, isUnderWay: false })
  }

  /** The database itself notes when a message was added. */
  #takeOverConversation({ id, title, sessionModel, messages, ...tab }: SessionTab): void {
    const folder = tab.hasChosenDirectory ? tab.workingDirectory : undefined
    const facts = JSON.stringify([title, sessionModel, folder])
    if (this.#knownFacts.get(id) === facts) return
    this.#knownFacts.set(id, facts)
    const now = Date.now()
    const conversation = {
      id,
      title: title || null,
      model: sessionModel,
      createdAt: messages[0]?.timestamp ?? now,
      updatedAt: now,
      ...(folder && { folder }),
    }
    const send = () => this.#bridge.chatSaveConversation(conversation)
    this.#unstored.set(id, { operation: 'chatSaveConversation', send, isUnderWay: false })
  }

  #sendAll(): void {
    for (const [key, save] of this.#unstored) if (!save.isUnderWay) void this.#send(key, save)
  }

  #sendNext(): void {
    const next = this.#unstored.entries().find(([_key, { isUnderWay }]) => !isUnderWay)
    if (next) void this.#send(...next)
  }

  async #send(key: string, save: Save): Promise<void> {
    save.isUnderWay = true
    const outcome = await settle(save.send())
    save.isUnderWay = false
    const isNewest = this.#unstored.get(key) === save
    if (isNewest) this.#unstored.delete(key)
    if (outcome.ok) {
      if (!this.#retryTimer) return
      clearTimeout(this.#retryTimer)
      this.#retryTimer = undefined
      this.#sendAll()
      return
    }
    console.warn(`[chat-store] ${save.operation} failed`, outcome.error)
    if (isNewest) this.#unstored.set(key, save) // behind the others, which may fare better
    this.#retryTimer ??= setTimeout(this.#retry, RETRY_INTERVAL_MS)
  }

  #retry = (): void => {
    this.#retryTimer = setTimeout(this.#retry, RETRY_INTERVAL_MS)
    this.#sendNext()
  }
}

/** They lie as files already, and each would hold up the app for seconds. A reopened conversation offers to open them. */
function withoutFilms(message: TabMessage): TabMessage {
  if (!message.attachments?.some(isSavedFilm)) return message
  const attachments = message.attachments.map((file) => {
    if (!isSavedFilm(file)) return file
    const { dataUrl: _shown, ...film } = file
    return film
  })
  return { ...message, attachments }
}

function isSavedFilm(file: MessageAttachment): file is ToolMedia {
  return file.type === 'video' && Boolean(file.path)
}
