/** Themes are ordinary memories: what they draw from and which things they name stands in their text, as links. */

export type RemTheme = { title: string; synthesis: string; entities: string[]; sourceKeys: string[] }

const RELATED = 'Related:'
const SOURCES = 'Sources:'

export function writeTheme({ title, synthesis, entities, sourceKeys }: RemTheme): string {
  const link = (names: string[]) => names.map((name) => `[[${name}]]`).join(', ')
  const related = entities.length > 0 ? [`${RELATED} ${link(entities)}`] : []
  return [title, synthesis, ...related, `${SOURCES} ${link(sourceKeys)}`].join('\n\n')
}

/** `body` is what was written about the theme. A model may end it with paragraphs like ours, so the last ones count. */
export function readTheme(text: string) {
  const [title = '', ...paragraphs] = text.split('\n\n')
  const find = (heading: string) => paragraphs.findLastIndex((paragraph) => paragraph.startsWith(heading))
  const [related, sources] = [find(RELATED), find(SOURCES)]
  const ends = [related, sources].filter((place) => place !== -1)
  return {
    title: title.trim(),
    body: paragraphs.slice(0, Math.min(paragraphs.length, ...ends)).join('\n\n'),
    related: linksIn(paragraphs[related]),
    sourceKeys: linksIn(paragraphs[sources]),
  }
}

function linksIn(paragraph = ''): string[] {
  return Array.from(paragraph.matchAll(/\[\[([^[\]]+)\]\]/g), ([, name]) => name!)
}
