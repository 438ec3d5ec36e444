/** Markdown as one line of plain text, for lists. */
export function stripMd(text: string): string {
  return withoutPairs(withoutTables(text.replace(FENCE, '')))
    .replace(/^#{1,6}\s+/gm, '')
    .replace(/^[-*]\s+/gm, '- ')
    .replace(/^>\s?/gm, '')
    .replace(LINK, '$1')
    .replace(/-{3,}/g, '—')
    .replace(/\n{2,}/g, ' · ')
    .replace(/\s+/g, ' ')
    .trim()
}

/** The line above a block of code, and the one below it. */
const FENCE = /^ *```[\w+#-]*\n|\n *```$/gm

/** The cells of a row are listed; the line under the headings says nothing. */
function withoutTables(text: string): string {
  if (!text.includes('|')) return text
  const lines = text.split('\n').flatMap((line) => {
    const row = line.trim()
    if (!row.startsWith('|') || !row.endsWith('|')) return [line]
    const cells = row.slice(1, -1).split('|')
    const isRule = cells.every((cell) => /^\s*:?-+:?\s*$/.test(cell))
    return isRule ? [] : [`${cells.map((cell) => cell.trim()).join(', ')};`]
  })
  return lines.join('\n')
}

/** Or a picture. Each stretch is looked at once, whatever brackets a text is full of. */
const LINK = /!?\[([^[\]]+)\]\([^()]+\)/g

const LETTER = /[\p{L}\p{N}_]/u

const PAIRS: { mark: string; within?: RegExp }[] = [
  { mark: '**' },
  { mark: '*' },
  // An underscore between letters belongs to a name, such as that of a file.
  { mark: '__', within: LETTER },
  { mark: '_', within: LETTER },
  { mark: '`' },
]

function withoutPairs(text: string): string {
  return PAIRS.reduce((rest, { mark, within }) => withoutPair(rest, mark, within), text)
}

/**
 * Takes the marks from around a text that holds none of their signs. By hand, since a regular expression takes the square of
 * the length for a text of marks that never close.
 */
function withoutPair(text: string, mark: string, within: RegExp | undefined): string {
  const sign = mark[0]!
  const isInWord = (at: number) => within?.test(text[at - 1] ?? '') && within.test(text[at + mark.length] ?? '')
  let plain = ''
  let done = 0
  for (let start = text.indexOf(mark); start !== -1; ) {
    const end = text.indexOf(sign, start + mark.length)
    if (end === -1) break
    const closes = end > start + mark.length && text.startsWith(mark, end) && !isInWord(start) && !isInWord(end)
    if (closes) {
      plain += text.slice(done, start) + text.slice(start + mark.length, end)
      done = end + mark.length
    }
    start = text.indexOf(mark, closes ? done : start + 1)
  }
  return plain + text.slice(done)
}
