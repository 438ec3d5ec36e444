import type { Stream } from 'openai/core/streaming'
import type { ChatCompletionChunk } from 'openai/resources/chat/completions'
import type { CompletionUsage } from 'openai/resources/completions'
import { BROKEN_OFF_TEXT, NO_ANSWER_TEXT, SILENT_TEXT, UNREADABLE_ANSWER_TEXT } from '../failure-texts.ts'
import { cancelledError } from './ollama-call-chain.ts'

/** Long enough for a slow machine that reads a long conversation before it writes the first word. */
const SILENCE_TIMEOUT_MS = 5 * 60_000

const DONE = { done: true, value: undefined } as const

/** `isTold` when the provider gave a reason for the end, or what the answer used. */
export type AnswerEnd = { usage: CompletionUsage | undefined; isTold: boolean }

type Options = {
  signal?: AbortSignal | undefined
  /** Whether this model says when its answer is complete, as far as that is known. Some servers never do. */
  tellsItsEnd: boolean
  /** Called once, however the stream ends. */
  onEnd: (end: AnswerEnd) => void
  silenceTimeoutMs?: number | undefined
}

/**
 * Hands the provider's chunks on and sees to it that the stream ends: when the provider falls silent, when the request is
 * aborted, and when nobody reads it any more. It is no generator, since one that is closed before it is read never gets to
 * its end.
 */
export class AnswerStream implements AsyncIterableIterator<ChatCompletionChunk> {
  readonly #source: Stream<ChatCompletionChunk>
  readonly #chunks: AsyncIterator<ChatCompletionChunk>
  readonly #options: Options
  readonly #silence: NodeJS.Timeout
  readonly #onAbort = () => this.#stop(cancelledError())
  #usage: CompletionUsage | undefined
  #hasReason = false
  #hasBegun = false
  #hasEnded = false
  #failure: Error | undefined

  constructor(source: Stream<ChatCompletionChunk>, options: Options) {
    this.#source = source
    this.#chunks = source[Symbol.asyncIterator]()
    this.#options = options
    const onSilence = () => this.#stop(new Error(SILENT_TEXT))
    this.#silence = setTimeout(onSilence, options.silenceTimeoutMs ?? SILENCE_TIMEOUT_MS).unref()
    options.signal?.addEventListener('abort', this.#onAbort, { once: true })
  }

  [Symbol.asyncIterator]() {
    return this
  }

  async next(): Promise<IteratorResult<ChatCompletionChunk>> {
    if (this.#hasEnded && !this.#failure) return DONE
    try {
      const step = await this.#chunks.next()
      if (this.#failure) throw this.#failure // the client ends a stream that was aborted as if it were complete
      if (!step.done) this.#takeNote(step.value)
      else if (!this.#hasEnded) this.#endInOrder()
      return step
    } catch (error) {
      this.#end()
      throw inWordsForUsers(error)
    }
  }

  async return(): Promise<IteratorResult<ChatCompletionChunk>> {
    this.#end()
    this.#source.controller.abort()
    return DONE
  }

  #takeNote({ usage, choices }: ChatCompletionChunk) {
    this.#silence.refresh()
    this.#hasBegun = true
    if (choices?.some((choice) => choice.finish_reason)) this.#hasReason = true
    if (usage) this.#usage = usage
  }

  /** When a model server dies behind a proxy, the proxy closes the connection as if the answer were complete. */
  #endInOrder() {
    if (!this.#hasBegun) throw new Error(NO_ANSWER_TEXT)
    if (this.#options.tellsItsEnd && !this.#isEndTold) throw new Error(BROKEN_OFF_TEXT)
    this.#end()
  }

  get #isEndTold() {
    return this.#hasReason || this.#usage !== undefined
  }

  #stop(failure: Error) {
    this.#failure = failure
    this.#end()
    this.#source.controller.abort()
  }

  #end() {
    if (this.#hasEnded) return
    this.#hasEnded = true
    clearTimeout(this.#silence)
    this.#options.signal?.removeEventListener('abort', this.#onAbort)
    this.#options.onEnd({ usage: this.#usage, isTold: this.#isEndTold })
  }
}

/** What the client throws while it reads would tell them nothing. */
function inWordsForUsers(error: unknown): unknown {
  const isBrokenOff = error instanceof TypeError && error.message === 'terminated'
  if (isBrokenOff) return new Error(BROKEN_OFF_TEXT, { cause: error })
  if (!(error instanceof SyntaxError)) return error
  return new Error(UNREADABLE_ANSWER_TEXT, { cause: error })
}
