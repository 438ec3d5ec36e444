/** Reads one answer of the model as it streams, and tells the tab what can be shown of it. */
import type { ChatCompletionChunk } from 'openai/resources/chat/completions'
import type { NormalizedEvent, TokenUsage } from '../../../window-bridge/chat.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { readToolCallPiece, StreamedToolCalls } from '../../model-text/streamed-tool-calls.ts'
import { recoverTextToolCalls } from '../../model-text/text-tool-call-recovery.ts'
import { LOST_MODEL_TEXT } from '../../providers/failure-texts.ts'
import { type SplitText, ThinkTagSplitter } from './think-tag-splitter.ts'
import { mapUsage } from './token-usage.ts'
import { ToolMarkupFilter } from './tool-markup-filter.ts'

/** Twice what any model writes that has not lost its way. */
const MAX_ANSWER_LENGTH = 1_000_000
const MAX_CALLS = 200
const LOGGED_PIECES = 3

/** Services have different names for the text in which a model reasons, and none of them is in the official type. */
type Delta = ChatCompletionChunk.Choice.Delta & { reasoning_content?: unknown; reasoning?: unknown; thinking?: unknown }

type Dependencies = {
  emit: (event: NormalizedEvent) => void
  log: (message: string) => void
  isOffered: (toolName: string) => boolean
  /** Whether the model has a text from what it was given to read. */
  isQuoted: (text: string) => boolean
}

export class ModelRound {
  readonly #dependencies: Dependencies
  readonly #thinkTags = new ThinkTagSplitter()
  readonly #toolMarkup: ToolMarkupFilter
  readonly toolCalls: StreamedToolCalls
  /** All that was shown, thoughts included. */
  replyText = ''
  usage: TokenUsage = {}
  /** Whether the service ended the answer at its token limit. */
  isCutOff = false
  /** Whether it ended the answer for what stands in it. */
  isFiltered = false
  #rawContent = ''
  #isReasoning = false
  #length = 0
  #deltas = 0
  #contentPieces = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.toolCalls = new StreamedToolCalls(dependencies.emit)
    this.#toolMarkup = new ToolMarkupFilter(dependencies)
  }

  take({ choices, usage }: ChatCompletionChunk): void {
    this.#grow(1)
    if (usage) this.usage = mapUsage(usage) // a running total
    const choice = choices?.[0]
    if (choice?.finish_reason) {
      this.isCutOff = choice.finish_reason === 'length'
      this.isFiltered = choice.finish_reason.startsWith('content_filter') // Google names the reason behind it
    }
    const delta: Delta | undefined = choice?.delta
    if (!delta) return
    if (this.#deltas++ === 0) {
      this.#dependencies.log(`[stream] first delta keys: [${Object.keys(delta).join(', ')}]`)
    }
    const reasoning = [delta.reasoning_content, delta.reasoning, delta.thinking].find((text) => isText(text) && text)
    if (isText(reasoning)) this.#takeReasoning(reasoning)
    const said = delta.content || delta.refusal
    if (isText(said) && said) this.#takeContent(said)
    if (Array.isArray(delta.tool_calls)) for (const sent of delta.tool_calls) this.#takeToolCall(sent)
  }

  /** Shows what was held back, wherever the stream has ended. */
  close(): void {
    this.#endReasoning()
    this.#showAll(this.#thinkTags.flush())
    this.#show(this.#toolMarkup.flush())
  }

  /** At the regular end of the stream. */
  finish(): void {
    this.close()
    this.toolCalls.announceAll()
    if (this.toolCalls.count === 0) this.#recoverToolCalls()
  }

  #takeReasoning(text: string) {
    this.#grow(text.length)
    if (!this.#isReasoning) this.#show('<thinking>')
    this.#isReasoning = true
    this.#show(text)
  }

  #endReasoning() {
    if (this.#isReasoning) this.#show('</thinking>\n\n')
    this.#isReasoning = false
  }

  #takeContent(text: string) {
    this.#grow(text.length)
    this.#rawContent += text
    if (++this.#contentPieces <= LOGGED_PIECES) {
      this.#dependencies.log(`[stream] content chunk #${this.#contentPieces}: ${JSON.stringify(text.slice(0, 120))}`)
    }
    this.#endReasoning()
    this.#showAll(this.#thinkTags.split(text))
  }

  #takeToolCall(sent: unknown) {
    const piece = readToolCallPiece(sent)
    if (!piece) return
    this.#grow(piece.name.length + piece.text.length)
    this.toolCalls.take(piece)
  }

  #recoverToolCalls() {
    const { isOffered, isQuoted } = this.#dependencies
    const answer = { rawContent: this.#rawContent, replyText: this.replyText, isOffered, isQuoted }
    const found = recoverTextToolCalls(answer)
    if (!found) return
    if (found.calls.length > MAX_CALLS) throw new Error(LOST_MODEL_TEXT)
    this.#dependencies.log(`[universal-tool] synthesised ${found.calls.length} call(s) from ${found.dialect} format`)
    this.replyText = found.replyText
    for (const call of found.calls) this.toolCalls.takeFromText(call.name, call.arguments)
  }

  #showAll(pieces: SplitText[]) {
    for (const { kind, text } of pieces) {
      this.#show(kind === 'thinking' ? `<thinking>${text}</thinking>\n\n` : this.#toolMarkup.filter(text))
    }
  }

  #show(text: string) {
    if (!text) return
    this.replyText += text
    this.#dependencies.emit({ type: 'text_chunk', text })
  }

  /** A model that repeats itself for ever would fill the memory, and then the conversation. */
  #grow(length: number) {
    this.#length += length
    if (this.#length > MAX_ANSWER_LENGTH || this.toolCalls.count > MAX_CALLS) {
      throw new Error(LOST_MODEL_TEXT)
    }
  }
}
