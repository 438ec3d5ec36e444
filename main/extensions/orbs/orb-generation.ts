/** A model talks with the user about an orb, and then writes it. */
import type { ChatMessage, GeneratedOrb } from '../../../window-bridge/orbs.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { parseJsonReply } from '../../model-text/json-reply.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { roomForLongAnswer, roomForShortAnswer } from '../../providers/completions/short-answer.ts'
import { toFriendlyErrorMessage } from '../../providers/failure-texts.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'
import { parseGeneratedOrb } from './orb-manifest.ts'
import { ORB_CREATOR_PROMPT, ORB_DESIGN_PROMPT } from './orb-prompts.ts'

const FALLBACK_MODEL = 'claude-sonnet-4-6'
const DESIGN_TOKENS = 1_200
const ORB_TOKENS = 8_000

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getClient'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
  logError: (message: string, error: unknown) => void
}

export class OrbGeneration {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  design(conversation: ChatMessage[]): Promise<string> {
    return this.#tellingFriendly('IPC design-orb', false, async () => {
      const limit = (model: string) => roomForShortAnswer(model, DESIGN_TOKENS)
      const reply = (await this.#ask(ORB_DESIGN_PROMPT, conversation, limit)).trim()
      if (!reply) throw new Error('No response from model')
      return reply
    })
  }

  generate(conversation: ChatMessage[]): Promise<GeneratedOrb> {
    return this.#tellingFriendly('IPC generate-orb', true, async () => {
      const format = { response_format: { type: 'json_object' } } as const
      const limit = (model: string) => roomForLongAnswer(model, ORB_TOKENS)
      const reply = await this.#ask(ORB_CREATOR_PROMPT, conversation, limit, format)
      if (!reply) throw new Error('No response from model')
      return parseGeneratedOrb(parseJsonReply(reply, isRecord))
    })
  }

  async #ask(
    system: string,
    conversation: ChatMessage[],
    limit: (model: string) => number,
    options: object = {},
  ): Promise<string> {
    const model = this.#dependencies.providerManager.getClient()?.model ?? FALLBACK_MODEL
    const { response } = await this.#dependencies.completionTransport.resilientCompletion({
      model,
      messages: [{ role: 'system', content: system }, ...conversation],
      max_completion_tokens: limit(model),
      ...options,
    })
    return answerText(response)
  }

  async #tellingFriendly<Value>(label: string, isGeneration: boolean, work: () => Promise<Value>): Promise<Value> {
    try {
      return await work()
    } catch (error) {
      this.#dependencies.logError(label, error)
      throw new Error(toFriendlyErrorMessage(error, { isGeneration }))
    }
  }
}
