/** A memory document that the user pastes, such as the notes of another assistant, has a topic under each `##` heading. */
export type MemoryImportTopic = {
  title: string
  body: string
  bullets: string[]
  /** As they are written, with their labels. */
  wikilinks: string[]
  raw: string
}

/** `entries` counts what the user would count: a topic each, or each line of a list of single memories. */
export function parseMemoryImportText(text: string): { topics: MemoryImportTopic[]; entries: number } {
  const sections = text.trim().split(/^##\s+/m)
  if (sections.length === 1 || LABELLED_PAIR.test(text)) return parseLabelledLines(text)
  const topics = sections.flatMap((section) => parseTopic(section.trim()) ?? [])
  return { topics, entries: topics.length }
}

/** As the extraction prompt writes it. Assistants like to add headings, which are no topics then. */
const LABELLED_PAIR = /^[\W\d]{0,12}CATEGORY\W{0,6}:.{0,200}\s{1,9}\W{0,12}CONTENT\W{0,6}:/m

/** What may stand around the words: list marks, numbers, asterisks, and a heading's marks. */
const LABELLED_LINE = /^[\s>#*+-]{0,9}(?:\d+[.)]\s{0,9})?[*_]{0,3}(CATEGORY|CONTENT)[*_]{0,3}\s{0,9}:[*_\s]{0,9}(.*)$/i
/** Copied out of a chat, both labels of a pair often stand on one line. */
const LABEL_WITHIN_LINE = /[^\S\n](?=[*_]{0,3}(?:CATEGORY|Category|CONTENT|Content)[*_]{0,3}:)/g
const HEADING = /^\s{0,3}#{1,6}\s/
const LIST_ITEM = /^\s{0,9}(?:[*+•-]|\d{1,3}[.)])\s+(.*)$/

/** "CATEGORY: Work" and "CONTENT: Writes in TypeScript", as the extraction prompt asks for them. */
function parseLabelledLines(text: string) {
  const contents = new Map<string, string[]>()
  let category = 'Imported memory'
  let memories: string[] = []
  /** The label stood alone, and each item of the list below it is a memory. */
  let isList = false
  /** Whether this line may go on with the last memory. */
  let goesOn = false
  for (const line of text.replace(LABEL_WITHIN_LINE, '\n').split('\n')) {
    const [, label, rest = ''] = LABELLED_LINE.exec(line.trimEnd()) ?? []
    const words = rest.replace(/[*_]{1,3}$/, '').trim()
    const [, item] = (isList && LIST_ITEM.exec(line.trimEnd())) || []
    if (label?.toUpperCase() === 'CATEGORY') {
      category = words.replace(/[\s*_|—–-]{1,9}$/, '') || category
      goesOn = isList = false
    } else if (label) {
      memories = contents.get(category) ?? []
      memories.push(words)
      contents.set(category, memories)
      goesOn = true
      isList = !words
    } else if (!hasWords(line) || HEADING.test(line)) goesOn = isList && !memories.at(-1)
    else if (item) {
      memories.push(item.trim())
      goesOn = true
    } else if (goesOn) {
      const begun = memories.pop()
      memories.push(begun ? `${begun} ${line.trim()}` : line.trim()) // nothing more, or each line would copy all before it
    } else isList = false
  }
  const lists = Array.from(contents, ([title, lines]) => ({ title, lines: lines.filter(Boolean) }))
  const topics = lists.flatMap(({ title, lines }) =>
    lines.length > 0 ? (parseTopic(`${title}\n${lines.map((line) => `- ${line}`).join('\n')}`) ?? []) : [],
  )
  return { topics, entries: lists.reduce((sum, { lines }) => sum + lines.length, 0) }
}

/** A rule, the fence of a code block or a lone number only separate memories. */
function hasWords(line: string): boolean {
  return /[\p{L}\p{N}]/u.test(line.replace(/^\s{0,9}\d{1,3}[.)]\s{0,9}$/, ''))
}

function parseTopic(raw: string): MemoryImportTopic | undefined {
  const [heading = '', ...rest] = raw.split('\n')
  const title = heading.replace(/^#+\s*/, '').trim()
  if (!title) return undefined
  const body = rest.join('\n').trim()
  const bullets = Array.from(body.matchAll(/^[^\S\n]*[-*][^\S\n]+(.+)$/gm), ([, bullet = '']) => bullet.trim())
  const links = Array.from(raw.matchAll(/\[\[([^[\]]+)\]\]/g), ([, link = '']) => link.trim())
  return { title, body, bullets: bullets.filter(Boolean), wikilinks: [...new Set(links.filter(Boolean))], raw }
}
