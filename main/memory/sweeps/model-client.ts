import { cutText } from '../../cut-text.ts'
import type { CompletionRequest } from '../../providers/completions/completion-request.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import type { ProviderManager } from '../../providers/provider-manager.ts'

/** The sweeps ask for some paragraphs, so whatever is longer is no answer. */
const LONGEST_ANSWER = 100_000

/** Answers single questions. `signal` ends with the account whose memories are worked on. */
export type DistillModelClient = { complete(prompt: string, signal: AbortSignal): Promise<string> }

type Dependencies = {
  providerManager: Pick<ProviderManager, 'getDefaultModel'>
  completionTransport: Pick<CompletionTransport, 'resilientCompletion'>
}

type Options = Pick<CompletionRequest, 'max_completion_tokens' | 'response_format' | 'feature' | 'taskKey'>

/** An empty text when the model has nothing to say; fails as the model's service does. */
export function createDistillModelClient(
  { providerManager, completionTransport }: Dependencies,
  options: Options,
): DistillModelClient {
  return {
    async complete(prompt, signal) {
      const { response } = await completionTransport.resilientCompletion({
        ...options,
        model: providerManager.getDefaultModel() ?? 'claude-sonnet-4-6',
        messages: [{ role: 'user', content: prompt.toWellFormed() }],
        temperature: 0.3,
        signal,
      })
      return cutText(response.choices[0]?.message?.content ?? '', LONGEST_ANSWER)
    },
  }
}
