/** Which model the main chat and its tools work with, and single questions to one. */
import { classifyModelKind } from '../../window-bridge/models/model-kinds.ts'
import { findAutomationModel } from '../computer-use/loop/loop-models.ts'
import { answerText } from '../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../providers/completions/completion-transport.ts'
import { shortAnswer } from '../providers/completions/short-answer.ts'
import type { ProviderManager } from '../providers/provider-manager.ts'

/** Not trusted to plan automations. */
export const SMALL_MODEL_BLOCKLIST = /^(?:tarvio-y4|qwen|minimax|deepseek|(?:llama|phi)-?3)|gemma/i

const ONE_SHOT_TOKENS = 400

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getClient' | 'getAvailableModels'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
}

export class ChatModels {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** What a tab works with that has chosen no model; null without any provider. */
  findFirstUsableApiModel(): string | null {
    return this.#dependencies.providerManager.getClient()?.model ?? null
  }

  /**
   * For driving the desktop and browsers; null when no provider serves a model that can be trusted with it. The user's own choice
   * goes before any other that merely happens to be there.
   */
  pickAutomationModel(chosen: string | null): string | null {
    const strong = this.#strongModels()
    return (
      findAutomationModel(this.#dependencies.providerManager) ??
      strong.find((model) => model === chosen) ??
      strong[0] ??
      null
    )
  }

  hasStrongAutomationModel(): boolean {
    return this.#strongModels().length > 0
  }

  /** Empty when the model has nothing to say; fails as the model's service does. */
  async runOneShot(prompt: string, { model }: { model?: string } = {}): Promise<string> {
    const answering = model || this.findFirstUsableApiModel() || 'claude-sonnet-4-6'
    const { response } = await this.#dependencies.completionTransport.resilientCompletion({
      model: answering,
      messages: [{ role: 'user', content: prompt }],
      ...shortAnswer(answering, ONE_SHOT_TOKENS, 0),
      feature: 'chat',
      taskKey: 'subscription-reviewer',
    })
    return answerText(response)
  }

  #strongModels(): string[] {
    const models = this.#dependencies.providerManager.getAvailableModels().map(({ model }) => model)
    return models.filter((model) => classifyModelKind(model) === 'chat' && !SMALL_MODEL_BLOCKLIST.test(model))
  }
}
