import type { ChatCompletion } from 'openai/resources/chat/completions'
import { withoutThoughts } from '../../model-text/without-thoughts.ts'

/** Some services leave the opening tag out, and an answer that breaks off has no closing one. */
const REST_OF_THOUGHT = /^[\s\S]*(?<!`)<\/think(?:ing)?>|^\s*<think(?:ing)?>[\s\S]*/i

/** What a model says to a single question. Many write down in the same text what they think before; nobody asked for that. */
export function answerText({ choices }: ChatCompletion): string {
  return withoutThoughts(choices[0]?.message?.content ?? '')
    .replace(REST_OF_THOUGHT, '')
    .trim()
}
