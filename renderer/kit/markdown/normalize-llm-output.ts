/**
 * Repairs the markdown of models, which often comes damaged: sentences without a space between them, bullets that are no
 * bullets, marks of bold text with odd spacing, paragraphs torn in the middle of a sentence. Views call it through
 * `repairModelText`, which keeps from it what only looks damaged.
 */
import { escapeUnbalancedBold, repairBoldCloserSpacingByParity, repairBoldEdgeSpacingByParity } from './bold-marks.ts'
import {
  attachesToPrevious,
  FENCE_OPEN,
  hasUnmatchedEmphasis,
  INLINE_OPEN,
  isPunctuationOnly,
  isSentenceContinuation,
  isStructuredBlock,
  looksLikeFragment,
  startsWithContinuation,
} from './paragraph-tests.ts'
import { type CodeMarks, shieldCode, unshieldCode } from './shielded-code.ts'

const CODE_MARKS: CodeMarks = { fence: FENCE_OPEN, inline: INLINE_OPEN }

/** The ends of common host names. */
const COMMON_TLD_RE =
  /^(?:com|org|net|io|ai|co|edu|gov|dev|app|site|xyz|me|us|uk|ca|au|de|fr|jp|tv|ly|gg|fm|info|biz|online|store|agency|studio|design|cloud|tech|email|software|marketing|media|digital|consulting|systems|solutions)\b/i

const MAX_ADDRESS_LENGTH = 320

/** A paragraph longer than this is complete, even where its emphasis is not. */
const MAX_TORN_PARAGRAPH_LENGTH = 260

export function normalizeLlmOutput(raw: string | null | undefined): string {
  const shielded = shieldCode(raw ?? '', CODE_MARKS)
  const paragraphs = joinTableRows(joinTornParagraphs(repairLines(shielded.text)))
  const repaired = repairBold(paragraphs.join('\n\n'))
  return unshieldCode({ ...shielded, text: repaired }, CODE_MARKS).trim()
}

function repairLines(text: string): string {
  const withLists = text
    .replace(/^[ \t]*[•·▪►◦]\s+/gm, '* ')
    .replace(/^[ \t]*(\d+)\)\s+/gm, '$1. ')
    .replace(/([a-z"'.!?)\]])[ \t]*(\d+)[.)][ \t]+(?=[A-Z"'(])/g, '$1\n\n$2. ')
  const withSpaces = withLists
    .replace(/[.!?:](?=[A-Z][a-z])/g, '$& ')
    .replace(/(?<=[A-Za-z]{2})[.!?,;](?=[A-Za-z])/g, (mark, index: number, whole: string) =>
      mark === '.' && shouldKeepTightPeriod(whole, index) ? mark : `${mark} `,
    )
    .replace(/[,;](?=[A-Za-z])/g, '$& ')
    .replace(/\b(\d{1,2}:)[ \t]+(?=\d{2}\s*(?:AM|PM)\b)/gi, '$1')
  const withDashes = convertInlineDashes(repairBoldEdgeSpacingByParity(withSpaces), /(?<=.)---(?=.)/g, '—')
  return convertInlineDashes(withDashes, /(?<=[A-Za-z0-9])--(?=[A-Za-z0-9])/g, '–')
}

/** The period in a host name or an e-mail address ends no sentence. */
export function shouldKeepTightPeriod(text: string, periodIndex: number): boolean {
  let start = periodIndex
  const farthest = Math.max(0, periodIndex - MAX_ADDRESS_LENGTH)
  while (start > farthest && !' \n\t([<'.includes(text[start - 1]!)) start--
  const token = text.slice(start, periodIndex)
  const isHost = /^[A-Za-z0-9-]+$/.test(token) && COMMON_TLD_RE.test(text.slice(periodIndex + 1, periodIndex + 20))
  return isHost || token.includes('@')
}

/** Table rows keep their hyphens. */
export function convertInlineDashes(text: string, dash: RegExp, replacement: string): string {
  return text
    .split('\n')
    .map((line) => (line.includes('|') ? line : line.replace(dash, replacement)))
    .join('\n')
}

/** Joins what belongs together, and makes each plain paragraph one line. */
function joinTornParagraphs(text: string): string[] {
  const paragraphs: string[] = []
  for (const piece of text.split(/\n{2,}/)) {
    const candidate = piece.trimEnd()
    const previous = paragraphs.at(-1)
    if (!candidate) continue
    if (previous !== undefined && continues(previous, candidate)) {
      const glue = isPunctuationOnly(candidate) || attachesToPrevious(candidate) ? '' : ' '
      paragraphs[paragraphs.length - 1] = previous + glue + candidate
    } else if (isStructuredBlock(candidate)) paragraphs.push(candidate)
    else paragraphs.push(candidate.replace(/\n+/g, ' ').replace(/[ \t]{2,}/g, ' '))
  }
  return paragraphs
}

function continues(previous: string, candidate: string): boolean {
  if (isStructuredBlock(candidate)) return false
  const isTorn = previous.trim().length < MAX_TORN_PARAGRAPH_LENGTH && hasUnmatchedEmphasis(previous)
  if (isTorn && candidate.includes('**')) return true
  return (
    !isStructuredBlock(previous) &&
    (isPunctuationOnly(candidate) ||
      looksLikeFragment(previous) ||
      startsWithContinuation(candidate) ||
      isSentenceContinuation(previous, candidate))
  )
}

function joinTableRows(paragraphs: string[]): string[] {
  const isTableRow = (paragraph = '') => /^\|/.test(paragraph.trim()) && paragraph.trim().endsWith('|')
  const joined: string[] = []
  for (const [index, paragraph] of paragraphs.entries()) {
    if (isTableRow(paragraph) && isTableRow(paragraphs[index - 1])) joined.push(`${joined.pop()}\n${paragraph}`)
    else joined.push(paragraph)
  }
  return joined
}

function repairBold(text: string): string {
  const withOpeners = text.replace(/(?<=^|\s)\*\*[ \t]+(?=[^\s*])/g, '**')
  return escapeUnbalancedBold(repairBoldCloserSpacingByParity(withOpeners))
}
