import type { CompletionUsage } from 'openai/resources/completions'
import type { TokenUsage } from '../../../window-bridge/chat.ts'
import { tokenCount } from '../../providers/usage/token-count.ts'

const COUNTS = [
  'input_tokens',
  'output_tokens',
  'total_tokens',
  'cache_read_input_tokens',
  'cache_creation_input_tokens',
] as const

export function mapUsage(usage: CompletionUsage): TokenUsage {
  return {
    input_tokens: tokenCount(usage.prompt_tokens),
    output_tokens: tokenCount(usage.completion_tokens),
    total_tokens: tokenCount(usage.total_tokens),
    cache_read_input_tokens: tokenCount(usage.prompt_tokens_details?.cached_tokens),
  }
}

export function mergeUsage(earlier: TokenUsage, later: TokenUsage): TokenUsage {
  const sums = Object.fromEntries(COUNTS.map((count) => [count, (earlier[count] ?? 0) + (later[count] ?? 0)]))
  return { ...earlier, ...later, ...sums }
}
