/** The titles that a text links to with `[[title]]` or `[[title|label]]`, each once. Code and comments hold no links. */
export function parseWikilinks(text: string): string[] {
  const prose = blankComments(text.replace(/^(```|~~~)[\s\S]*?\n\1.*/gm, blank)).replace(/`[^`\n]+`/g, blank)
  const links = prose.matchAll(/(?<!\\)\[\[([^[\]|\n]*)(?:\|[^[\]\n]*)?\]\]/g)
  const titles = Array.from(links, ([, title = '']) => title.trim())
  return [...new Set(titles.filter(Boolean))]
}

/** Nothing after the last `-->` is searched: a text full of comments that never end would take minutes. */
function blankComments(text: string): string {
  const end = text.lastIndexOf('-->') + '-->'.length
  return text.slice(0, end).replace(/<!--[\s\S]*?-->/g, blank) + text.slice(end)
}

/** Keeps the positions of the rest. */
function blank(match: string): string {
  return ' '.repeat(match.length)
}
