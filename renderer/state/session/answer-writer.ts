/** Writes the answers of all tabs as they stream in. */
import { PublicAnswer } from '../public-text.ts'
import type { TabMessage } from '../session-tab.ts'
import { changeTab, findTab, newMessage, type SessionAccess } from './changes.ts'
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
    const open = this.#open.get(tabId)
    const answer = open && open.messageId === tab.messages.at(-1)?.id ? open : this.#begin(tabId, tab.messages)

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
    const open = this.#open.get(tabId)
    const isLast = open && findTab(this.#access, tabId)?.messages.at(-1)?.id === open.messageId
    if (isLast) this.#show(open.messageId, open.text.finished)
    else this.#open.delete(tabId)
  }

  end(tabId: string): void {
    this.pause(tabId)
    const open = this.#open.get(tabId)
    if (open) this.#show(open.messageId, open.text.finished.trim())
    this.#open.delete(tabId)
  }

  /** Text never joins the answer of an earlier run, even when no prompt stands between them. */
  #begin(tabId: string, messages: TabMessage[]): OpenAnswer {
    const message = newMessage('assistant', '')
    const answer = { messageId: message.id, raw: '', text: new PublicAnswer(this.#rules.of(messages)) }
    this.#open.set(tabId, answer)
    changeTab(this.#access, tabId, (tab) => ({ messages: [...tab.messages, message] }))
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
