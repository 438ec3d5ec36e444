/*
 * Brings the token counts of a service into the shape the app uses, and adds two such records up.
 */
import type { CompletionUsage } from 'openai/resources/completions'
import { type TokenUsage, USAGE_COUNTERS } from '../../../window-bridge/chat.ts'
import { tokenCount } from '../../providers/usage/token-count.ts'

export function mapUsage(usage: CompletionUsage): TokenUsage {
  return {
    input_tokens: tokenCount(usage.prompt_tokens),
    output_tokens: tokenCount(usage.completion_tokens),
    total_tokens: tokenCount(usage.total_tokens),
    cache_read_input_tokens: tokenCount(usage.prompt_tokens_details?.cached_tokens),
  }
}

export function mergeUsage(earlier: TokenUsage, later: TokenUsage): TokenUsage {
  // A counter missing on one side counts as 0, so 5 and nothing make 5.
  const sums = Object.fromEntries(
    USAGE_COUNTERS.map((counter) => [counter, (earlier[counter] ?? 0) + (later[counter] ?? 0)]),
  )
  // The sums come last, or the later counts would overwrite them.
  return { ...earlier, ...later, ...sums }
}
