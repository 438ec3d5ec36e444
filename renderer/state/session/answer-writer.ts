/** Writes the answers of all tabs as they stream in. */
import { PublicAnswer } from '../../../window-bridge/public-text.ts'
import type { SessionTab } from '../session-tab.ts'
import { changeTab, findTab, latestAnswerAt, newMessage, type SessionAccess } from './changes.ts'
import { isServedByCli } from './cli-routes.ts'
import type { ConversationRules } from './conversation-rules.ts'

/** As the main chat engine tells it. */
export const ENGINE_VERSION = 'openai-chat-completions'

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
    const answer = this.#openAnswer(tab) ?? this.#goOn(tab) ?? this.#begin(tab)

    const piece = sendsNextPieces(tab) ? chunk : mergeAssistantTextChunk(answer.raw, chunk).slice(answer.raw.length)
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

  /** `text` is all that the model has just said, for a tab that has missed a piece of it. */
  complete(tabId: string, text: string): void {
    const tab = findTab(this.#access, tabId)
    if (!tab?.hasMissedText) return
    // It may be in the middle of a call already.
    const said = tab.messages.slice(0, tab.messages.findLastIndex(({ toolStatus }) => toolStatus !== 'running') + 1)
    const answer = text
      ? (this.#open.get(tabId) ?? this.#goOn({ ...tab, messages: said }) ?? this.#begin(tab))
      : undefined
    if (answer) Object.assign(answer, this.#read(tab, text))
    changeTab(this.#access, tabId, ({ messages }) => ({
      hasMissedText: false,
      messages: messages.map((message) =>
        message.id === answer?.messageId ? { ...message, content: answer.text.finished } : message,
      ),
    }))
  }

  /** An answer ends with the next message, unless that is a note of the system. */
  #openAnswer({ id, messages }: SessionTab): OpenAnswer | undefined {
    const open = this.#open.get(id)
    return open?.messageId === messages[latestAnswerAt(messages)]?.id ? open : undefined
  }

  /** The page was loaded anew while this answer was being written. */
  #goOn(tab: SessionTab): OpenAnswer | undefined {
    const last = tab.messages[latestAnswerAt(tab.messages)]
    if (!tab.hasMissedText || last?.role !== 'assistant') return undefined
    const answer = { messageId: last.id, ...this.#read(tab, last.content) }
    this.#open.set(tab.id, answer)
    return answer
  }

  /** Text never joins the answer of an earlier run, even when no prompt stands between them. */
  #begin(tab: SessionTab): OpenAnswer {
    const message = newMessage('assistant', '', { isUnfinished: true })
    const answer = { messageId: message.id, ...this.#read(tab, '') }
    this.#open.set(tab.id, answer)
    changeTab(this.#access, tab.id, ({ messages }) => ({ messages: [...messages, message] }))
    return answer
  }

  #read(tab: SessionTab, raw: string): Pick<OpenAnswer, 'raw' | 'text'> {
    const text = new PublicAnswer(this.#rules.of(tab))
    text.append(raw)
    return { raw, text }
  }

  #show(messageId: string, text: string): void {
    this.#access.setState((state) =>
      state.liveAnswers[messageId] === text ? state : { liveAnswers: { ...state.liveAnswers, [messageId]: text } },
    )
  }
}

/** The main chat engine and the coding CLIs do; other backends may send all of the answer so far. */
function sendsNextPieces(tab: SessionTab): boolean {
  return tab.sessionVersion === ENGINE_VERSION || isServedByCli(tab)
}

export function mergeAssistantTextChunk(current: string, incoming: string): string {
  const isAllSoFar = incoming.length >= current.length && incoming.startsWith(current)
  return isAllSoFar ? incoming : current + incoming
}
