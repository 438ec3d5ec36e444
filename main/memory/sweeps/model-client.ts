import { cutText } from '../../cut-text.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionRequest } from '../../providers/completions/completion-request.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../providers/completions/short-answer.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'

/** The sweeps ask for some paragraphs, so whatever is longer is no answer. */
const MAX_ANSWER_LENGTH = 100_000

/** Answers single questions. `signal` ends with the account whose memories are worked on. */
export type DistillModelClient = { complete(prompt: string, signal: AbortSignal): Promise<string> }

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getDefaultModel'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
}

type Options = Pick<CompletionRequest, 'response_format' | 'feature' | 'taskKey'> & { answerTokens: number }

/** An empty text when the model has nothing to say; fails as the model's service does. */
export function createDistillModelClient(
  { providerManager, completionTransport }: Dependencies,
  { answerTokens, ...options }: Options,
): DistillModelClient {
  return {
    async complete(prompt, signal) {
      const model = providerManager.getDefaultModel() ?? 'claude-sonnet-4-6'
      const { response } = await completionTransport.resilientCompletion({
        ...options,
        model,
        messages: [{ role: 'user', content: prompt }],
        ...shortAnswer(model, answerTokens, 0.3),
        signal,
      })
      return cutText(answerText(response), MAX_ANSWER_LENGTH)
    },
  }
}
