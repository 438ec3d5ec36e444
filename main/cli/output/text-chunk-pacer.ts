/**
 * The coding CLIs say a lot at once. This hands their text on in small pieces, so that it looks typed. Everything else passes at
 * once, after the text that came before it.
 */
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { cutText } from '../../cut-text.ts'

const PACER_CHARS_PER_EMIT = 4
const PACER_MIN_DELAY_MS = 8
const PACER_MAX_DELAY_MS = 14
/** With more than this waiting, the pieces grow. */
const PACER_BACKLOG_THRESHOLD = 2_000
const PACER_BACKLOG_CHARS_PER_EMIT = 12

export class TextChunkPacer {
  readonly #sink: (event: NormalizedEvent) => void
  #pendingText = ''
  #timer: NodeJS.Timeout | undefined
  #isDisposed = false

  constructor({ sink }: { sink: (event: NormalizedEvent) => void }) {
    this.#sink = sink
  }

  push(event: NormalizedEvent): void {
    if (this.#isDisposed) return
    if (event.type === 'text_chunk') {
      this.#pendingText += event.text
      this.#scheduleNext()
    } else {
      this.flush()
      this.#sink(event)
    }
  }

  flush(): void {
    this.#stopTimer()
    this.#emit(this.#pendingText.length)
  }

  /** What still waits is dropped. */
  dispose(): void {
    this.#isDisposed = true
    this.#stopTimer()
    this.#pendingText = ''
  }

  #scheduleNext() {
    if (this.#timer || !this.#pendingText) return
    const delayMs = PACER_MIN_DELAY_MS + Math.random() * (PACER_MAX_DELAY_MS - PACER_MIN_DELAY_MS)
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      const isBehind = this.#pendingText.length > PACER_BACKLOG_THRESHOLD
      this.#emit(isBehind ? PACER_BACKLOG_CHARS_PER_EMIT : PACER_CHARS_PER_EMIT)
      this.#scheduleNext()
    }, delayMs)
  }

  #emit(length: number) {
    const text = cutText(this.#pendingText, length)
    this.#pendingText = this.#pendingText.slice(text.length)
    if (text) this.#sink({ type: 'text_chunk', text })
  }

  #stopTimer() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
