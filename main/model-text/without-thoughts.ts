import { findBlocks } from './tool-call-blocks.ts'

/** Many models write down what they think before they answer. Blanks stand in its place. */
export function withoutThoughts(text: string): string {
  return blankOut(text, [...findBlocks(text, THOUGHT, () => END_OF_THOUGHT)])
}

/** Between backticks, a tag is only mentioned. */
const THOUGHT = /(?<!`(?=<thinking>`|<think>`))<think(?:ing)?>/gi
const END_OF_THOUGHT = /(?<!`(?=<\/thinking>`|<\/think>`))<\/think(?:ing)?>/gi

/** Leaves everything else where it stands. */
export function blankOut(text: string, spans: { start: number; end: number }[]): string {
  let blanked = ''
  let from = 0
  for (const { start, end } of spans) {
    blanked += text.slice(from, start) + ' '.repeat(end - start)
    from = end
  }
  return blanked + text.slice(from)
}
