const BEGINNING = /^\s*<think(?:ing)?>/i
/** Between backticks, a tag is only mentioned. */
const END = /(?<!`)<\/think(?:ing)?>/i

/**
 * What a model says, without the thoughts that many write down before it. Some services leave their opening tag out, and an
 * answer that breaks off has no closing one. Tags further on belong to the answer, such as an example in code.
 */
export function answerIn(text: string): string {
  const end = END.exec(text)
  if (BEGINNING.test(text)) return end ? restAfter(text, end) : ''
  const isEndOfThought = end && !/<think/i.test(text.slice(0, end.index))
  return isEndOfThought ? restAfter(text, end) : text.trim()
}

function restAfter(text: string, { index, 0: tag }: RegExpExecArray): string {
  return text.slice(index + tag.length).trim()
}
