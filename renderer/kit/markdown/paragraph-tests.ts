/**
 * What tells whether a paragraph of a model's text stands by itself or continues the one before it. Code in it is replaced
 * by placeholders.
 */

export const FENCE_OPEN = '\0Fe'
export const INLINE_OPEN = '\0In'

/** Headings, bullets, numbered items, quotes, table rows and rules. */
export const STRUCTURED_BLOCK_PREFIX_RE = /^\s*(?:#{1,6} |[-*] |\d+[.)] |>|\|[^\n]*\||-{3,}\s*$|_{3,}\s*$)/

/** As long as the longest of its words, so that a long paragraph is not searched for the few letters at its end. */
const FRAGMENT_END_LENGTH = 9
const FRAGMENT_END =
  /\s(?:and|or|the|an?|to|of|in|on|at|for|by|with|as|is|are|was|were|has|have|had|that|which|who|whom|what|when|where|why|how|but|if|so|because|although|however|while|during|after|before|since|though)$/i

export function isStructuredBlock(paragraph: string): boolean {
  return paragraph.trimStart().startsWith(FENCE_OPEN) || STRUCTURED_BLOCK_PREFIX_RE.test(paragraph)
}

export function isPunctuationOnly(paragraph: string): boolean {
  return /^[\s"'.,:;!?“”‘’()[\]\-–—*_]+$/.test(paragraph.trim())
}

/** It goes on without a space: a closing mark, or a dash with its word. */
export function attachesToPrevious(paragraph: string): boolean {
  return /^(?:[:;,.)\]*"'?!]|[-–—]\w)/.test(paragraph.trimStart())
}

export function startsWithContinuation(candidate: string): boolean {
  return attachesToPrevious(candidate) || /^\(\w/.test(candidate.trimStart())
}

export function isSentenceContinuation(previous: string, candidate: string): boolean {
  return /^[a-z]/.test(candidate.trimStart()) && /[^.!?)\]"”’]/.test(previous.trimEnd().slice(-1))
}

export function looksLikeFragment(paragraph: string): boolean {
  const end = paragraph.trim().slice(-FRAGMENT_END_LENGTH)
  return /[,;\-–—]$/.test(end) || FRAGMENT_END.test(end)
}

export function hasUnmatchedEmphasis(paragraph: string): boolean {
  const withoutBold = paragraph.replaceAll('**', '')
  const hasOddBold = ((paragraph.length - withoutBold.length) / 2) % 2 === 1
  const stars = withoutBold.replace(/^[ \t]*\*[ \t]+|\\\*/gm, '').split('*').length - 1
  return hasOddBold || stars % 2 === 1
}
