import { OpenCode } from './open-code.ts'

/** Many models write down what they think before they answer. Blanks stand in its place. */
export function withoutThoughts(text: string): string {
  const thoughts: { start: number; end: number }[] = []
  const code = new OpenCode()
  let start: number | undefined
  let from = 0
  for (const { index, 0: tag } of text.matchAll(TAG)) {
    const end = index + tag.length
    const isEnd = tag.startsWith('</')
    if (start === undefined) {
      code.follow(text.slice(from, index))
      if (!isEnd && !code.isOpen) start = index
    } else if (isEnd) {
      thoughts.push({ start, end })
      start = undefined
    }
    from = end
  }
  return blankOut(text, thoughts)
}

/** Between backticks, a tag is only mentioned. */
const TAG = /(?<!`(?=<\/?think(?:ing)?>`))<\/?think(?:ing)?>/gi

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
