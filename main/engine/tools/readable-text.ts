import { decodeNumbered, upToLastTag, withoutElement } from '../../model-text/html-text.ts'

const UNREAD_ELEMENTS = ['script', 'style', 'nav', 'header', 'footer']
const ENTITIES = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'" }

/** What a reader of the page would see, each piece of text on a line of its own. */
export function readableText(html: string): string {
  const visible = UNREAD_ELEMENTS.reduce((rest, name) => withoutElement(rest, name), html)
  const tagged = upToLastTag(visible)
  const text = tagged.replace(/<[^>]+>/g, '\n') + visible.slice(tagged.length)
  return decodeEntities(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n')
}

function decodeEntities(text: string): string {
  const named = Object.entries(ENTITIES).reduce((rest, [entity, character]) => rest.replaceAll(entity, character), text)
  return decodeNumbered(named)
}
