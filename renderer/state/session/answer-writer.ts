/** Writes the answers of all tabs as they stream in. */
import { PublicAnswer } from '../public-text.ts'
import type { SessionTab } from '../session-tab.ts'
import { changeTab, findTab, latestAnswerAt, newMessage, type SessionAccess } from './changes.ts'
import type { ConversationRules } from './conversation-rules.ts'

/** The main chat engine sends the next piece each time; other backends may send all of it so far. */
const ENGINE_VERSION = 'openai-chat-completions'

/** `raw` is what the backend sent, of which `text` shows the public part. */
type OpenAnswer = { messageId: string; raw: string; text: PublicAnswer }

export class AnswerWriter {
  readonly #access: SessionAccess
  readonly #rules: ConversationRules
  /** By tab. */
  readonly #open = new Map<string, OpenAnswer>()

  constructor(access: SessionAccess, rules: ConversationRules) {
    this.#access = access
    this.#rules = rules
  }

  write(tabId: string, chunk: string): void {
    const tab = findTab(this.#access, tabId)
    if (!tab) return
    const answer = this.#openAnswer(tab) ?? this.#begin(tab)

    const isNextPiece = tab.sessionVersion === ENGINE_VERSION
    const piece = isNextPiece ? chunk : mergeAssistantTextChunk(answer.raw, chunk).slice(answer.raw.length)
    answer.raw += piece
    answer.text.append(piece)

    if (tab.currentActivity === '' || tab.currentActivity === 'Writing...') {
      changeTab(this.#access, tabId, () => ({ currentActivity: 'Thinking...' }))
    }
    this.#show(answer.messageId, answer.text.soFar)
  }

  /** When anything else happens in the tab, its answer reads as it would if nothing more came. */
  pause(tabId: string): void {
    const tab = findTab(this.#access, tabId)
    const answer = tab && this.#openAnswer(tab)
    if (answer) this.#show(answer.messageId, answer.text.finished)
  }

  end(tabId: string): void {
    const tab = findTab(this.#access, tabId)
    const answer = tab && this.#openAnswer(tab)
    if (answer) this.#show(answer.messageId, answer.text.finished.trim())
    this.#open.delete(tabId)
  }

  /** An answer ends with the next message, unless that is a note of the system. */
  #openAnswer({ id, messages }: SessionTab): OpenAnswer | undefined {
    const open = this.#open.get(id)
    return open?.messageId === messages[latestAnswerAt(messages)]?.id ? open : undefined
  }

  /** Text never joins the answer of an earlier run, even when no prompt stands between them. */
  #begin({ id, messages }: SessionTab): OpenAnswer {
    const message = newMessage('assistant', '')
    const answer = { messageId: message.id, raw: '', text: new PublicAnswer(this.#rules.of(messages)) }
    this.#open.set(id, answer)
    changeTab(this.#access, id, (tab) => ({ messages: [...tab.messages, message] }))
    return answer
  }

  #show(messageId: string, text: string): void {
    this.#access.setState((state) =>
      state.liveAnswers[messageId] === text ? state : { liveAnswers: { ...state.liveAnswers, [messageId]: text } },
    )
  }
}

export function mergeAssistantTextChunk(current: string, incoming: string): string {
  const isAllSoFar = incoming.length >= current.length && incoming.startsWith(current)
  return isAllSoFar ? incoming : current + incoming
}
