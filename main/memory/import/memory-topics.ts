/** A memory document that the user pastes, such as the notes of another assistant, has a topic under each `##` heading. */
export type MemoryImportTopic = {
  title: string
  body: string
  bullets: string[]
  /** As they are written, with their labels. */
  wikilinks: string[]
  raw: string
}

export function parseMemoryImportText(text: string): { topics: MemoryImportTopic[] } {
  const sections = text.trim().split(/^##\s+/m)
  if (sections.length === 1) return { topics: [] } // there was no heading
  return { topics: sections.flatMap((section) => parseTopic(section.trim()) ?? []) }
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
