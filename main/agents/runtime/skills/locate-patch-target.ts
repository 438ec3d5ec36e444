/** Finds the text that a patch replaces. Models copy it with other line breaks and indentations than it has. */

export type PatchedText = { ok: true; result: string } | { ok: false; error: 'not-found' | 'ambiguous' }

export function locatePatchTarget(content: string, oldText: string, newText: string): PatchedText {
  const exact = findOnce(content, oldText)
  if (exact === 'ambiguous') return { ok: false, error: exact }
  if (exact !== null) return replaceSpan(content, exact, exact + oldText.length, newText)

  const words = oldText.replace(/\s+/g, ' ').trim()
  const { text, positions } = collapseBlanks(content)
  const start = words ? findOnce(text, words) : null
  if (start === null || start === 'ambiguous') return { ok: false, error: start ?? 'not-found' }
  return replaceSpan(content, positions[start]!, positions[start + words.length - 1]! + 1, newText)
}

function findOnce(text: string, wanted: string): number | 'ambiguous' | null {
  const first = text.indexOf(wanted)
  if (first < 0) return null
  return text.includes(wanted, first + wanted.length) ? 'ambiguous' : first
}

function replaceSpan(content: string, start: number, end: number, newText: string): PatchedText {
  return { ok: true, result: content.slice(0, start) + newText + content.slice(end) }
}

/** Each run of blanks as a single one; `positions` says where each character came from. */
function collapseBlanks(content: string): { text: string; positions: number[] } {
  const positions: number[] = []
  let text = ''
  for (const { 0: piece, index } of content.matchAll(/\s+|\S/g)) {
    text += /\s/.test(piece) ? ' ' : piece
    positions.push(index)
  }
  return { text, positions }
}
