import type {
  ChatCompletion,
  ChatCompletionChunk,
  ChatCompletionCreateParams,
  ChatCompletionFunctionTool,
  ChatCompletionMessageParam,
  ChatCompletionStreamOptions,
} from 'openai/resources/chat/completions'
import type { UsageFeature } from '../../../window-bridge/usage.ts'

export type CompletionRequest = {
  model: string
  messages: ChatCompletionMessageParam[]
  tools?: ChatCompletionFunctionTool[]
  signal?: AbortSignal
  /** What the call counts as in the ledger; "chat" when absent. */
  feature?: UsageFeature
  /** Also holds the call to the budget of this agent. */
  agentId?: string
  taskKey?: string
  /** Told what the call has cost, in US dollars; of a stream, at its end. */
  onCost?: (costUsd: number) => void
  // Only for whole answers:
  temperature?: number
  /** Somebody waits for the answer. That of a stream always is. */
  isForUser?: boolean
  response_format?: ChatCompletionCreateParams['response_format']
  max_completion_tokens?: number
  // Only for streams:
  stream_options?: ChatCompletionStreamOptions
}

/** `model` is the one that answered: the routed model stands for several. */
export type Completion = { response: ChatCompletion; model: string; providerId: string }
export type StreamedCompletion = {
  stream: AsyncIterableIterator<ChatCompletionChunk>
  model: string
  providerId: string
}
