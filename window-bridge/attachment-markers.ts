/** How a reply points at a file: `[tarvio-attach: /home/ann/report.pdf]`, anywhere in its text. */
const OPENING = '[tarvio-attach:'

/** The text without the markers, and what each of them names. A regular expression would take minutes over odd texts. */
export function splitAttachmentMarkers(text: string): { text: string; references: string[] } {
  const references: string[] = []
  let rest = ''
  let position = 0
  for (let start = text.indexOf(OPENING); start !== -1; start = text.indexOf(OPENING, position)) {
    const end = text.indexOf(']', start)
    if (end === -1) break
    rest += text.slice(position, start)
    references.push(text.slice(start + OPENING.length, end).trim())
    position = end + 1
  }
  return { text: rest + text.slice(position), references }
}
