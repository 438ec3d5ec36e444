/** An agent's output in few words. */
import { cutText } from '../../cut-text.ts'

const MIN_LABEL_LENGTH = 6
const MAX_LABEL_LENGTH = 60
/** A text is not cut at a sentence that ends earlier. */
const MIN_CUT_LENGTH = 20
/** Not the point in "$1.50". */
const SENTENCE_END = /[.!?](?!\w)/

export function outcomeLabel({ hasFailed, output }: { hasFailed: boolean; output: string }): string {
  if (hasFailed) return 'Failed'
  const firstSentence = output.trim().split(SENTENCE_END, 1)[0]!.trim()
  const isLabel = firstSentence.length >= MIN_LABEL_LENGTH && firstSentence.length <= MAX_LABEL_LENGTH
  return isLabel ? firstSentence : 'Done'
}

/** Its first two sentences, or as much as there is room for. */
export function summarize(text: string, maxLen: number): string {
  const trimmed = text.trim()
  const ends = Array.from(trimmed.matchAll(new RegExp(SENTENCE_END, 'g')), ({ index }) => index)
  const secondEnd = ends[1] ?? 0
  if (secondEnd > 0 && secondEnd < maxLen) return trimmed.slice(0, secondEnd + 1)
  if (trimmed.length <= maxLen) return trimmed
  const cut = cutText(trimmed, maxLen)
  const lastEnd = ends.findLast((end) => end < maxLen) ?? 0
  return lastEnd > MIN_CUT_LENGTH ? cut.slice(0, lastEnd + 1) : `${cut.trimEnd()}...`
}
