import type { ChatCompletion } from 'openai/resources/chat/completions'
import { answerIn } from '../../model-text/answer-in.ts'
import { splitContent } from '../../model-text/split-content.ts'

/** What a model says to a single question; empty when it has nothing to say. */
export function answerText({ choices }: ChatCompletion): string {
  return answerIn(splitContent(choices[0]?.message?.content).text)
}
