/**
 * What an agent and its model have said to each other since the app was started. It is never cleared. The model sees the last
 * messages of a long one, and a summary of those before.
 */
import type { Message } from '@earendil-works/pi-ai'
import { quoteMessage, textsOf } from './message-text.ts'

const MAX_WHOLE_MESSAGES = 20
const RECENT_MESSAGES = 10
const SHOWN_OF_SUMMED_UP = 200
const MAX_SUMMARY_LENGTH = 2_000
/** A line of the summary has six characters at least. */
const MAX_SUMMED_UP = MAX_SUMMARY_LENGTH / 6

export type ConversationView = {
  /** Of what came before the messages. Empty while all are shown. */
  summary: string
  /** What the run was asked, where that is no longer among the messages. */
  prompts: string[]
  messages: Message[]
}

export class Conversation {
  readonly #onOutOfView: (message: Message) => void
  /** Of ended runs, only those that the model still sees. */
  #messages: Message[] = []
  #droppedCount = 0
  /** Within `#messages`. */
  #runStart = 0
  /** What this run was asked, with the places within `#messages`. */
  #runPrompts: { index: number; text: string }[] = []
  /** Within `#messages`. */
  #viewStart = 0
  /** How the messages before the view begin, the latest last. */
  #summedUp: string[] = []
  /** What is quoted of prompts that begin with notes, and what later runs see of them. */
  readonly #withoutNotes = new WeakMap<Message, Message>()

  /** `onOutOfView` is told once of each message that the model no longer sees. */
  constructor(onOutOfView: (message: Message) => void) {
    this.#onOutOfView = onOutOfView
  }

  get messageCount(): number {
    return this.#droppedCount + this.#messages.length
  }

  /** Lets go of what is out of view: pictures in it would stay in memory until the app quits. */
  beginRun(): void {
    this.#moveView()
    this.#messages.splice(0, this.#viewStart)
    // Each prompt brings the notes that help with it. Those of earlier ones would be paid for again with each call.
    this.#messages = this.#messages.map((message) => this.#withoutNotes.get(message) ?? message)
    this.#droppedCount += this.#viewStart
    this.#viewStart = 0
    this.#runStart = this.#messages.length
    this.#runPrompts = []
  }

  /** Whether the model sees anything of them, be it in the summary. */
  get showsEarlierRuns(): boolean {
    return this.#viewStart < this.#runStart || this.#summedUp.length > 0
  }

  forgetEarlierRuns(): void {
    for (; this.#viewStart < this.#runStart; this.#viewStart++) this.#onOutOfView(this.#atViewStart)
    this.#summedUp = []
  }

  /** `said` is what was asked, where notes stand before it in the message. */
  add(message: Message, said?: string): void {
    if (said !== undefined) {
      this.#withoutNotes.set(message, { role: 'user', content: said, timestamp: message.timestamp })
    }
    if (message.role === 'user')
      this.#runPrompts.push({ index: this.#messages.length, text: textsOf(message).join('\n') })
    this.#messages.push(message)
  }

  /** Whether one of the messages that the model sees says just this. */
  holds(text: string): boolean {
    return this.#messages.slice(this.#viewStart).some((message) => textsOf(message).join('\n').trim() === text.trim())
  }

  get runMessages(): readonly Message[] {
    return this.#messages.slice(this.#runStart)
  }

  /** What the model has said last in this run; empty when it has said nothing. */
  extractLastAssistantText(): string {
    for (let index = this.#messages.length - 1; index >= this.#runStart; index--) {
      const message = this.#messages[index]!
      const text = message.role === 'assistant' && textsOf(message).at(-1)
      if (text) return text
    }
    return ''
  }

  /**
   * The view begins at the same message for several calls: services charge little for what a request has in common with the
   * beginning of the one before.
   */
  look(): ConversationView {
    if (this.#messages.length - this.#viewStart > MAX_WHOLE_MESSAGES) this.#moveView()
    return {
      summary: this.#summarize(),
      prompts: this.#runPrompts.flatMap(({ index, text }) => (index < this.#viewStart ? [text] : [])),
      messages: this.#messages.slice(this.#viewStart),
    }
  }

  /** The same without the earlier runs. */
  lookAtRun(): ConversationView {
    const view = this.look()
    return { ...view, summary: '', messages: this.#messages.slice(Math.max(this.#viewStart, this.#runStart)) }
  }

  /** As later runs see it. */
  get #atViewStart(): Message {
    const message = this.#messages[this.#viewStart]!
    return this.#withoutNotes.get(message) ?? message
  }

  #moveView() {
    if (this.messageCount <= MAX_WHOLE_MESSAGES) return
    let start = this.#messages.length - RECENT_MESSAGES
    // Services refuse a tool's result without the call before it.
    while (start > this.#viewStart && this.#messages[start]?.role === 'toolResult') start--
    for (; this.#viewStart < start; this.#viewStart++) {
      const message = this.#atViewStart
      this.#onOutOfView(message)
      const quote = quoteMessage(message, SHOWN_OF_SUMMED_UP)
      if (quote !== null) this.#summedUp.push(quote)
    }
    if (this.#summedUp.length > 2 * MAX_SUMMED_UP) this.#summedUp = this.#summedUp.slice(-MAX_SUMMED_UP)
  }

  /** As many of the newest lines as fit. */
  #summarize(): string {
    const lines: string[] = []
    let length = 0
    for (let index = this.#summedUp.length - 1; index >= 0; index--) {
      length += this.#summedUp[index]!.length + 1
      if (length > MAX_SUMMARY_LENGTH) return `[...truncated]\n${lines.join('\n')}`
      lines.unshift(this.#summedUp[index]!)
    }
    return lines.join('\n')
  }
}
