/** Turns HTML from outside into text. A mail or page may hold anything, so none of it is read more than a few times. */
import { findBlocks } from './tool-call-blocks.ts'

const ENTITIES = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>', '&#39;': "'", '&quot;': '"' }

/** The text of a mail, its paragraphs on lines of their own. */
export function htmlToText(html: string): string {
  const visible = ['style', 'script'].reduce((rest, name) => withoutElement(rest, name, ' '), html)
  const tagged = upToLastTag(visible)
  const text = tagged.replace(/<[^>]+>/g, (tag) => (/^<(br\s*\/?|\/p)>$/i.test(tag) ? '\n' : ' '))
  return Object.entries(ENTITIES).reduce(
    (rest, [entity, character]) => rest.replace(new RegExp(entity, 'gi'), character),
    text + visible.slice(tagged.length),
  )
}

/** An element that is never closed stays. */
export function withoutElement(html: string, name: string, replacement = ''): string {
  const opening = new RegExp(`<${name}(?=[\\s/>])[^>]*>`, 'gi')
  const closing = new RegExp(`</${name}\\s*>`, 'gi')
  const kept: string[] = []
  let from = 0
  for (const { start, end } of findBlocks(upToLastTag(html), opening, () => closing)) {
    kept.push(html.slice(from, start), replacement)
    from = end
  }
  return kept.join('') + html.slice(from)
}

/** Where no ">" follows there is no tag, but a pattern would look for it from every "<" to the end of the page. */
export function upToLastTag(html: string): string {
  return html.slice(0, html.lastIndexOf('>') + 1)
}
