/** Before an agent's model loses sight of what was said, the lasting facts in it are taken into the agent's memories. */
import type { Message } from '@earendil-works/pi-ai'
import { errorMessage } from '../../../../../window-bridge/result.ts'
import { ContextFlush } from '../../../../memory/agents/index.ts'
import type { MemoryService, StagedMemoryService } from '../../../../memory/index.ts'
import { pickServedModel } from '../../../../providers/agent-models.ts'
import { answerText } from '../../../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../../../providers/completions/short-answer.ts'
import type { ProviderManager } from '../../../../providers/provider-manager.ts'
import { recordFlushEvent, type TraceSpan } from '../../tracing/trace-span.ts'
import { quoteMessage } from './message-text.ts'

const SHOWN_OF_MESSAGE = 400
const MAX_TEXT_LENGTH = 8_000
/** Fewer would not be worth a call of the model. */
const MIN_MESSAGES = 10
/** While no model answers, the oldest are given up. */
const MAX_WAITING_MESSAGES = 100
const ANSWER_TOKENS = 1_024
const FLUSH_TIMEOUT_MS = 5_000

type Dependencies = {
  agent: { id: string; model: string }
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  /** Ends when the agent is deleted or its account left. */
  closing: AbortSignal
  log: (message: string) => void
}

export class FactExtraction {
  readonly #dependencies: Dependencies
  readonly #contextFlush = new ContextFlush()
  /** How the messages begin that are out of view, and that no model was asked about yet. */
  #waiting: string[] = []
  /** So many must wait before a model is asked. */
  #dueAt = MIN_MESSAGES
  #isUnderWay = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  add(message: Message): void {
    const quote = quoteMessage(message, SHOWN_OF_MESSAGE)
    if (quote === null) return
    this.#waiting.push(quote)
    if (this.#waiting.length > MAX_WAITING_MESSAGES) this.#waiting.shift()
  }

  /** Nobody waits for it. */
  flushBeforeCompaction(memories: MemoryService, staged: StagedMemoryService, runSpan: TraceSpan): void {
    if (this.#isUnderWay || this.#waiting.length < this.#dueAt) return
    this.#isUnderWay = true
    void this.#flush(memories, staged, runSpan).finally(() => {
      this.#isUnderWay = false
    })
  }

  async #flush(memories: MemoryService, staged: StagedMemoryService, runSpan: TraceSpan) {
    const { agent, log } = this.#dependencies
    const quotes = this.#takeQuotes()
    const span = runSpan.createChildSpan('pre_compaction_flush')
    // The model may still answer after that, and its facts are kept. Only the trace does not wait.
    const timer = setTimeout(() => span.end('ERROR'), FLUSH_TIMEOUT_MS)
    try {
      const ask = (prompt: string) => this.#ask(prompt, quotes)
      const { saved } = await this.#contextFlush.flush(quotes.join('\n'), agent.id, ask, memories, staged)
      recordFlushEvent(span, saved)
      span.end('OK')
      if (saved > 0) log(`[PRE-COMPACT] Flushed ${saved} facts for agent ${agent.id}`)
    } catch (error) {
      span.end('ERROR')
      log(`[PRE-COMPACT] no facts saved for agent ${agent.id}: ${errorMessage(error)}`)
    } finally {
      clearTimeout(timer)
    }
  }

  #takeQuotes(): string[] {
    let length = 0
    const end = this.#waiting.findIndex((quote) => {
      length += quote.length + 1
      return length > MAX_TEXT_LENGTH
    })
    return this.#waiting.splice(0, end < 0 ? this.#waiting.length : end)
  }

  async #ask(prompt: string, quotes: string[]): Promise<string> {
    const { agent, providerManager, completionTransport, closing } = this.#dependencies
    const model = pickServedModel(agent.model, providerManager) ?? agent.model
    try {
      const { response } = await completionTransport.resilientCompletion({
        model,
        messages: [{ role: 'user', content: prompt }],
        ...shortAnswer(model, ANSWER_TOKENS, 0),
        feature: 'agent',
        agentId: agent.id,
        taskKey: 'pre-compaction-flush',
        signal: closing,
      })
      closing.throwIfAborted()
      this.#dueAt = MIN_MESSAGES
      return answerText(response)
    } catch (error) {
      this.#waiting.unshift(...quotes)
      this.#dueAt = Math.min(this.#waiting.length + MIN_MESSAGES, MAX_WAITING_MESSAGES)
      throw error
    }
  }
}
