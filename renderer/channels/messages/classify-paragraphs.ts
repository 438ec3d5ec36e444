/*
 * Splits a message into paragraphs in one pass over its lines and labels each through
 * isNarrationLine. Lines gather until flush joins them into a paragraph, while `inside` remembers
 * whether a fence or a table is still open.
 */
import { isNarrationLine } from '../narration.ts'

type ClassifiedParagraph = { kind: 'narration' | 'content'; text: string }

/** A block of code and a table are one paragraph each, whatever blank lines they hold or lack. */
export function classifyParagraphs(content: string): ClassifiedParagraph[] {
  const paragraphs: string[] = []
  let lines: string[] = []
  let inside: 'fence' | 'table' | null = null
  const flush = () => {
    const text = lines.join('\n').trim()
    // Nothing but blank lines gives no paragraph, so flushing twice in a row does no harm.
    if (text) paragraphs.push(text)
    lines = []
  }
  for (const line of content.split('\n')) {
    const isFence = line.trim().startsWith('```')
    // Within a fence, rows with pipes are code and don't start a table.
    const isTable = inside !== 'fence' && !isFence && isTableLine(line)
    if (isFence && inside !== 'fence') {
      flush()
      lines.push(line)
      inside = 'fence'
    } else if (inside === 'fence') {
      lines.push(line)
      // The closing line belongs to the block; a fence that never closes runs on to the final
      // flush.
      if (!isFence) continue
      flush()
      inside = null
    } else if (isTable) {
      if (inside !== 'table') flush()
      lines.push(line)
      inside = 'table'
    } else {
      if (inside === 'table' || !line.trim()) flush()
      inside = null
      if (line.trim()) lines.push(line)
    }
  }
  flush()
  return paragraphs.map((text) => ({ kind: isNarrationLine(text) ? 'narration' : 'content', text }))
}

/** A row, or the line below the heads of two columns. */
function isTableLine(line: string): boolean {
  const row = line.trim()
  if (row.length > 1 && row.startsWith('|') && row.endsWith('|')) return true
  const [first = '', second = '', ...others] = line.split('|')
  // Cells of spaces, colons and dashes alone pass: `--- | ---` does, `a | b` doesn't.
  if (![first, second, ...others].every((cell) => /^[\s:-]*$/.test(cell))) return false
  return others.length === 0
    ? line.includes('|') && first !== ''
    : others.length === 1 && !first.trim() && second !== ''
}
