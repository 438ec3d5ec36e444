const MARKS = ['<thinking>', '<suggestions>', '[tarvio-attach:']

/** The beginning of a mark at the end of an answer that is still being written is no text. */
export function withoutOpenMark(text: string): string {
  const at = Math.max(text.lastIndexOf('<'), text.lastIndexOf('['))
  if (at < 0) return text
  const end = text.slice(at).replace(/[\s/]/g, '').toLowerCase()
  const isOpen = MARKS.some((mark) => mark.startsWith(end) || (mark.endsWith(':') && end.startsWith(mark)))
  return isOpen && !end.includes(']') ? text.slice(0, at) : text
}
