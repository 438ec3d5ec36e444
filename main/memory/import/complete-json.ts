/*
 * Puts one question to a fixed list of models in turn and gives back the first reply that parses
 * to a JSON object or array. A failed request or an unusable reply moves on to the next model, so
 * callers get null rather than an exception.
 */
import { parseJsonReply } from '../../model-text/json-reply.ts'
import { answerText } from '../../providers/completions/answer-text.ts'
import type { CompletionTransport } from '../../providers/completions/completion-transport.ts'
import { shortAnswer } from '../../providers/completions/short-answer.ts'

const MODELS = ['gemini-2.5-flash', 'gpt-5.4-nano', 'claude-haiku-4-5', 'tarvio-y4']
const ANSWER_TOKENS = 1_024

type Question = { system: string; user: string; signal?: AbortSignal }

/** The answer of the first model that gives one in JSON; null when none does. */
export async function completeJsonWithModelList(
  transport: Pick<CompletionTransport, 'resilientCompletion'>,
  { system, user, signal }: Question,
): Promise<unknown> {
  for (const model of MODELS) {
    try {
      const { response } = await transport.resilientCompletion({
        model,
        messages: [
          { role: 'system', content: system },
          { role: 'user', content: user },
        ],
        ...shortAnswer(model, ANSWER_TOKENS, 0),
        feature: 'agent',
        signal,
      })
      const value = parseJsonReply(answerText(response), isObject)
      if (value) return value
    } catch {
      // Once the caller has aborted, the remaining models are not asked; without this, each would
      // still be tried in turn.
      if (signal?.aborted) return null
    }
  }
  return null
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null
}
