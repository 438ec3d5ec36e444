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
  if (sections.length === 1) return parseLabelledLines(text) // there was no heading
  const topics = sections.flatMap((section) => parseTopic(section.trim()) ?? [])
  return { topics, entries: topics.length }
}

/** What may stand around the words: list marks, numbers and asterisks. */
const LABELLED_LINE = /^[\s>*+-]{0,9}(?:\d+[.)]\s{0,9})?[*_]{0,3}(CATEGORY|CONTENT)[*_]{0,3}\s{0,9}:[*_\s]{0,9}(.*)$/i

/** "CATEGORY: Work" and "CONTENT: Writes in TypeScript", as the extraction prompt asks for them. */
function parseLabelledLines(text: string) {
  const contents = new Map<string, string[]>()
  let category = 'Imported memory'
  let last: string[] | undefined
  for (const line of text.split('\n')) {
    const [, label, rest = ''] = LABELLED_LINE.exec(line.trimEnd()) ?? []
    const words = rest.replace(/\*+$/, '').trim()
    if (label?.toUpperCase() === 'CATEGORY') {
      category = words || category
      last = undefined
    } else if (label && words) {
      last = contents.get(category) ?? []
      last.push(words)
      contents.set(category, last)
    } else if (!label && last && line.trim()) last.push(`${last.pop()} ${line.trim()}`)
    else last = undefined
  }
  const topics = Array.from(contents, ([title, lines]) =>
    parseTopic(`${title}\n${lines.map((line) => `- ${line}`).join('\n')}`),
  )
  const entries = Array.from(contents.values()).reduce((sum, lines) => sum + lines.length, 0)
  return { topics: topics.filter((topic) => topic !== undefined), entries }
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
