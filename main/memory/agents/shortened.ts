/** Texts of any length and origin, made to fit into a line or a paragraph of a prompt. */
import { cutText } from '../../cut-text.ts'

const CUT_MARK = '...[truncated]'

export function fold(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** One line without HTML tags. */
export function cleanLine(text: string): string {
  const end = text.lastIndexOf('>') + 1 // else each "<" that nothing closes would search all the rest
  return fold(text.slice(0, end).replace(/<[^>]*>/g, ' ') + text.slice(end))
}

export function shorten(text: string, length: number): string {
  return text.length > length ? `${cutText(text, length).trimEnd()}${CUT_MARK}` : text
}

/** Tasks may hold whole documents, of which a line shows only how they begin. */
export function opening(text: string): string {
  return text.trimStart().slice(0, 10_000)
}

/** For texts of several lines. */
export function shortenBlock(text: string, length: number): string {
  const block = text.trim()
  return block.length > length ? `${cutText(block, length).trimEnd()}\n${CUT_MARK}` : block
}

/** Each text once and trimmed, up to `most` of them. No more is looked for than that. */
export function firstDistinct(texts: Iterable<string>, most: number): string[] {
  const found = new Set<string>()
  for (const text of texts) {
    if (text.trim()) found.add(text.trim())
    if (found.size === most) break
  }
  return [...found]
}

export function listLines(texts: string[]): string {
  return texts.map((text) => `- ${text}`).join('\n')
}

/** The parts that are not empty, with an empty line between them. */
export function joinParts(parts: (string | false | undefined)[]): string {
  return parts.filter(Boolean).join('\n\n')
}
