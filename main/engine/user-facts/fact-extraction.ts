/** Learns lasting facts about the user from what is said in the main chat. Runs behind the answers and never fails. */
import { isFromGroup, wordsOfUser } from '../../../window-bridge/context-prefixes.ts'
import { oneLine } from '../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { sentOn } from '../../../window-bridge/sent-on.ts'
import { cutText } from '../../cut-text.ts'
import type { MemoryService } from '../../memory/index.ts'
import { withoutSpeakers } from '../../model-text/quoted.ts'
import { withoutThoughts } from '../../model-text/without-thoughts.ts'
import { SMALL_TASK_MODELS } from '../../providers/agent-models.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../providers/completions/short-answer.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'
import type { ChatMemory } from '../chat-memory.ts'
import type { MainChatMessage, MainChatSession } from '../main-chat-session.ts'
import type { EndedTurn } from '../tarvio-engine.ts'
import {
  MEMORY_HINT_RE,
  TRANSCRIPT_FACT_EXTRACTION_PROMPT,
  USER_FACT_EXTRACTION_PROMPT,
  withKnownFacts,
} from './extraction-prompts.ts'
import { MAX_FACT_LENGTH, readFacts } from './read-facts.ts'

const MAX_TEXT_LENGTH = 1_024
/** Counted in messages. */
const DREAM_FIRST_TURN = 10
const DREAM_INTERVAL = 20
const MESSAGES_READ = 20
const FACTS_TOLD = 200

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  chatMemory: Pick<ChatMemory, 'userMemory'>
  log: (message: string) => void
}

export class FactExtraction {
  readonly #dependencies: Dependencies
  /** How many messages each tab had when its transcript was last read. Kept for as long as the account's memories are open. */
  readonly #lastDreamAt = new WeakMap<MemoryService, Map<string, number>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async learnFromTurn({ session, prompt }: EndedTurn): Promise<void> {
    if (isFromGroup(prompt)) return
    // Both begin now: once one has been answered, somebody else may be signed in.
    const inText = this.extractUserMemoryFromText(prompt)
    if (session.status !== 'failed') await this.maybeDreamExtract(session)
    await inText
  }

  async extractUserMemoryFromText(text: string): Promise<void> {
    const typed = wordsOfUser(text)
    if (!MEMORY_HINT_RE.test(typed)) return
    await this.#attempt((memories) =>
      this.#extract(memories, typed.slice(-MAX_TEXT_LENGTH), {
        system: USER_FACT_EXTRACTION_PROMPT,
        answerTokens: 200,
        taskKey: 'memory-extraction',
      }),
    )
  }

  /** Finds what only shows in the course of a conversation: after its tenth message, and then after every twenty. */
  async maybeDreamExtract({ tabId, messages }: Pick<MainChatSession, 'tabId' | 'messages'>): Promise<void> {
    await this.#attempt(async (memories) => {
      const counts = this.#lastDreamAt.get(memories) ?? new Map<string, number>()
      const last = counts.get(tabId) ?? 0
      if (messages.length - last < (last > 0 ? DREAM_INTERVAL : DREAM_FIRST_TURN)) return
      this.#lastDreamAt.set(memories, counts.set(tabId, messages.length))
      const transcript = writeTranscript(messages.slice(-MESSAGES_READ))
      if (!transcript.trim()) return
      await this.#extract(memories, transcript, {
        system: TRANSCRIPT_FACT_EXTRACTION_PROMPT,
        answerTokens: 400,
        taskKey: 'memory-dream',
      })
    })
  }

  /** The model knows what is stored, each fact to its end, and answers under the same key only what has changed. */
  async #extract(
    memories: MemoryService,
    text: string,
    { system, answerTokens, taskKey }: { system: string; answerTokens: number; taskKey: string },
  ) {
    const model = this.pickExtractionModel()
    const stored = memories.list('user', 'user', { limit: FACTS_TOLD })
    const known = stored.map(({ key, value, updatedAt }) => {
      return `${key}: ${oneLine(cutText(value, MAX_FACT_LENGTH))} [${new Date(updatedAt).toDateString()}]`
    })
    const { response } = await this.#dependencies.completionTransport.resilientCompletion({
      model,
      messages: [
        { role: 'system', content: withKnownFacts(system, known) },
        { role: 'user', content: redactMemorySecrets(text) }, // a fact is told to every model from then on
      ],
      ...shortAnswer(model, answerTokens, 0),
      response_format: { type: 'json_object' },
      feature: 'chat',
      taskKey,
      signal: memories.closing,
    })
    // Of two under one key, the first counts.
    for (const { key, value } of readFacts(answerText(response)).reverse()) {
      memories.set('user', 'user', key, value, { createdBy: 'main-chat' })
    }
  }

  /** What is learned belongs to the account in which it was said, also when the answer comes after a switch. */
  async #attempt(learn: (memories: MemoryService) => Promise<void>) {
    const { chatMemory, log } = this.#dependencies
    try {
      await learn(chatMemory.userMemory)
    } catch (error) {
      log(`[memory] nothing learned from this message: ${errorMessage(error)}`)
    }
  }

  pickExtractionModel(): string {
    const { providerManager } = this.#dependencies
    // The service of the first may refuse its key, and would be asked in vain for ever.
    const preferred = SMALL_TASK_MODELS.find((model) => providerManager.getClient(model))
    return preferred ?? providerManager.getClient()?.model ?? 'claude-sonnet-4-6'
  }
}

function writeTranscript(messages: readonly MainChatMessage[]): string {
  const said = messages.filter(({ role }) => role === 'user' || role === 'assistant')
  const textOf = ({ role, content, timestamp }: MainChatMessage) =>
    role === 'user' ? sentOn(timestamp) + wordsOfUser(content ?? '') : withoutThoughts(content ?? '').trim()
  return said.map((message) => `${message.role}: ${withoutSpeakers(textOf(message))}`).join('\n\n')
}
