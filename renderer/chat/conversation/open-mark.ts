/** What an answer ends with while it is still being written. */

const MARKS = ['<thinking>', '<suggestions>', '[tarvio-attach:']

/** The beginning of a mark is no text. */
export function withoutOpenMark(text: string): string {
  const at = Math.max(text.lastIndexOf('<'), text.lastIndexOf('['))
  if (at < 0) return text
  const end = text.slice(at).replace(/[\s/]/g, '').toLowerCase()
  const isOpen = MARKS.some((mark) => mark.startsWith(end) || (mark.endsWith(':') && end.startsWith(mark)))
  return isOpen && !end.includes(']') ? text.slice(0, at) : text
}

const FENCES = /^[ \t>]*(?:`{3}|~{3})/gm
const OPEN_LINK = /(!?)(?<!\\)\[([^[\]]*)(?:\](?:\([^()\s]*)?)?$/
const OPEN_ITALICS = /(?<![\w*\\])(\*[^\s*](?:[^*`]*[^\s*`])?)\s*$/
/** The mark of a point that has no words yet would make a heading of the line above it, or end its sentence. */
const EMPTY_POINT = /^[ \t>]*[-=*]{1,2}[ \t]*$/
/** Until the line below them is complete, the heads of a table's columns are a text with bars. */
const OPEN_TABLE = /(?<=^|\n[ \t]*\n|(?:^|\n)[^|\n].*\n)\|(?:[ \t].*)?(?:\n[ \t|:-]*)?$/
/** In brackets, these number a source or tick a task. */
const NO_LABEL = /^[\dx\s]*$/i

/** Bold words, code, links and tables look as they will from the first on: their marks flashed up until the last one came. */
export function closeLastLine(text: string): string {
  if ((text.match(FENCES)?.length ?? 0) % 2) return text // in a block of code
  const drawn = text.replace(OPEN_TABLE, '')
  const start = drawn.lastIndexOf('\n') + 1
  return drawn.slice(0, start) + closeLine(drawn.slice(start))
}

function closeLine(written: string): string {
  if (EMPTY_POINT.test(written)) return ''
  if (count(written, '`') % 2) return closeBold(written.endsWith('`') ? written.slice(0, -1) : `${written}\``)
  const line = written.replace(OPEN_LINK, (link, isPicture: string, label: string) => {
    if (isPicture) return ''
    if (NO_LABEL.test(label)) return link.endsWith(']') ? link : ''
    return label
  })
  return closeBold(line.replace(/(?<=\s)\*$/, '').replace(OPEN_ITALICS, '$1*'))
}

const closeBold = (line: string) => ['**', '~~'].reduce(closeMark, line)

function closeMark(line: string, mark: string): string {
  if (count(line.replace(/`[^`]*`/g, ''), mark) % 2 === 0) return line
  if (line.endsWith(mark)) return line.slice(0, -mark.length)
  const words = line.trimEnd()
  return (words.endsWith(mark.charAt(0)) ? words.slice(0, -1) : words) + mark
}

const count = (text: string, mark: string) => text.split(mark).length - 1
