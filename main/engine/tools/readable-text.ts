import { findBlocks } from '../../model-text/tool-call-blocks.ts'

const UNREAD_ELEMENTS = ['script', 'style', 'nav', 'header', 'footer']
const ENTITIES = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'" }

/** What a reader of the page would see, each piece of text on a line of its own. */
export function readableText(html: string): string {
  const visible = UNREAD_ELEMENTS.reduce(withoutElement, html)
  const tagged = upToLastTag(visible)
  const text = tagged.replace(/<[^>]+>/g, '\n') + visible.slice(tagged.length)
  return decodeEntities(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n')
}

function withoutElement(html: string, name: string): string {
  const opening = new RegExp(`<${name}(?=[\\s/>])[^>]*>`, 'gi')
  const closing = new RegExp(`</${name}\\s*>`, 'gi')
  const kept: string[] = []
  let from = 0
  for (const { start, end } of findBlocks(upToLastTag(html), opening, () => closing)) {
    kept.push(html.slice(from, start))
    from = end
  }
  return kept.join('') + html.slice(from)
}

/** Where no ">" follows there is no tag, but a pattern would look for it from every "<" to the end of the page. */
function upToLastTag(html: string): string {
  return html.slice(0, html.lastIndexOf('>') + 1)
}

function decodeEntities(text: string): string {
  const named = Object.entries(ENTITIES).reduce((rest, [entity, character]) => rest.replaceAll(entity, character), text)
  return named.replace(/&#(\d+);/g, (_, code) => (code > 31 && code < 127 ? String.fromCharCode(code) : ''))
}
