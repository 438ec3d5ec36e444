/** Models write markdown. A phone would show its stars and brackets: each service has marks of its own. */
export type ServiceMarks = {
  /** Tags that stand in the text mean something to the service. */
  readsTags?: boolean
  bold: (text: string) => string
  code?: (text: string) => string
  block?: (text: string) => string
}

export const SINGLE_STARS: ServiceMarks = { bold: (text) => `*${text}*` }

const CODE = /```[^\n`]*\n([\s\S]*?)\n?```|`([^`\n]+)`/g
const LINK = /!?\[([^\]\n]{1,300})\]\((https?:[^)\s]{1,2000})\)/g
const HEADING = /^#{1,6} +(.+)$/gm
const BOLD = /\*\*([^*\s]|[^*\s][^*\n]*[^*\s])\*\*/g
/** Stands for code while the text around it is changed. */
const PLACE = /\uE000(\d+)\uE000/g

export function writeServiceMarkup(markdown: string, marks: ServiceMarks): string {
  const { readsTags = false, bold, code = (text) => `\`${text}\``, block = (text) => `\`\`\`\n${text}\n\`\`\`` } = marks
  const plain = readsTags ? withoutTags : String
  const kept: string[] = []
  const keep = (_: string, lines?: string, words = '') =>
    `\uE000${kept.push(lines === undefined ? code(plain(words)) : block(plain(lines))) - 1}\uE000`
  return plain(markdown.replaceAll('\uE000', '').replace(CODE, keep))
    .replace(LINK, (_, label, address) => (label === address ? address : `${label} (${address})`))
    .replace(HEADING, (_, heading) => bold(heading.replaceAll('**', '')))
    .replace(BOLD, (_, words) => bold(words))
    .replace(PLACE, (_, index) => kept[index]!)
}

function withoutTags(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
