import type { ChatCompletion } from 'openai/resources/chat/completions'
import { answerIn } from '../../model-text/answer-in.ts'

/** What a model says to a single question; empty when it has nothing to say. */
export function answerText({ choices }: ChatCompletion): string {
  return answerIn(choices[0]?.message?.content ?? '')
}
