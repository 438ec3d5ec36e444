/**
 * A model that works as an agent does: it calls tools, looks at their results, and answers in a few pieces. What the app
 * asks it in the background it answers late.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { type Answer, type ChatStep, chat, json } from '../fakes/outside.ts'
import { strict } from '../fakes/strict-history.ts'
import type { Random } from './random.ts'

export const MODEL = 'gpt-5.4'
export const MODEL_ROUTE = 'POST api.openai.com/v1/chat/completions'

type Request = { stream?: boolean; messages: { role: string }[] }
type Options = {
  random: Random
  /** What each call takes, so that it can be known again in the costs. */
  inputTokens: number
  /** What it calls when it wants a tool. */
  nextTool: () => Exclude<ChatStep, string>
  /** What it answers. */
  nextAnswer: () => string
  /** What it finds worth remembering of a user's message. */
  nextFact: () => { key: string; value: string }
}

const LATEST_FACT_MS = 3_000

export function scriptedModel({ random, inputTokens, nextTool, nextAnswer, nextFact }: Options): Answer {
  const usage = { prompt_tokens: inputTokens, completion_tokens: 5 }
  return strict(async (call, response) => {
    const { stream, messages } = call.body as Request
    if (!stream) {
      await wait(random.below(LATEST_FACT_MS))
      return json({ ...completion(JSON.stringify({ memories: [nextFact()] })), usage })(call, response)
    }
    const isWorking = random.chance(messages.at(-1)?.role === 'tool' ? 0.4 : 0.6)
    const steps = isWorking ? [nextTool(), ...(random.chance(0.3) ? [nextTool()] : [])] : inPieces(nextAnswer())
    return chat(steps, { usage, pause: random.below(30) })(call, response)
  })
}

function completion(content: string) {
  const choices = [{ index: 0, message: { role: 'assistant', content }, finish_reason: 'stop' }]
  return { id: 'chat-1', created: 1, model: MODEL, object: 'chat.completion', choices }
}

function inPieces(text: string): string[] {
  return text.match(/.{1,12}/gs) ?? []
}
