/** Turns HTML from outside into text. A mail or page may hold anything, so none of it is read more than a few times. */
import { findBlocks } from './tool-call-blocks.ts'

const ENTITIES = {
  '&nbsp;': ' ',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&zwnj;': '\u200c',
  '&zwj;': '\u200d',
  '&shy;': '\u00ad',
}
/** Newsletters put hundreds of unseen characters behind their first line, so that lists of mails show nothing after it. */
const FILLING = /[\u034f\s\u00ad\u200b-\u200f\ufeff]{9,}/g

const LINK = /<a\s[^<>]{0,500}?href=["'](https?:[^"'<>\s]{1,1000})["'][^<>]{0,1000}>(.{0,300}?)<\/a>/gis
const MAX_LINKS = 20

/** The text of a mail, and where its links lead: it may want to be confirmed with one. They stand at the end, as newsletters have many. */
export function mailToText(html: string): string {
  const links = [...html.matchAll(LINK)].slice(0, MAX_LINKS)
  const lines = links.map(
    ([, address = '', label = '']) => `${htmlToText(label).trim() || 'Picture'}: ${htmlToText(address)}`,
  )
  return [htmlToText(html), ...new Set(lines)].join('\n')
}

/** Its paragraphs stand on lines of their own. */
export function htmlToText(html: string): string {
  const visible = withoutUnseen(html, ' ')
  const tagged = upToLastTag(visible)
  const text = tagged.replace(/<[^>]+>/g, (tag) => (/^<(br\s*\/?|\/p)>$/i.test(tag) ? '\n' : ' '))
  const named = Object.entries(ENTITIES).reduce(
    (rest, [entity, character]) => rest.replace(new RegExp(entity, 'gi'), character),
    text + visible.slice(tagged.length),
  )
  return decodeNumbered(named).replace(FILLING, (blank) => (blank.includes('\n') ? '\n' : ' '))
}

/** With at most one empty line in a row. */
export function withoutGaps(text: string): string {
  return text
    .replace(/[^\S\n]+/g, ' ')
    .replace(/\s*\n\s*\n\s*/g, '\n\n')
    .trim()
}

/** Characters that are written by their number, such as "&#8364;" or "&#x20ac;". */
export function decodeNumbered(text: string): string {
  const fromCode = (_: string, code: string) => String.fromCodePoint(Number(/^x/i.test(code) ? `0${code}` : code))
  return text.replace(/&#(x[\da-f]{1,5}|\d{1,6});/gi, fromCode).toWellFormed()
}

/** Without styles, scripts and comments, in which old prices and whole texts for other programs stand. */
export function withoutUnseen(html: string, replacement = ''): string {
  const visible = ['style', 'script'].reduce((rest, name) => withoutElement(rest, name, replacement), html)
  return replaceBlocks(visible, /<!--(?!-?>)/g, /-->/g, () => replacement)
}

export function withoutElement(html: string, name: string, replacement = ''): string {
  return replaceElement(html, name, () => replacement)
}

/** `replace` is also given the whole element, with its attributes. */
export function replaceElement(html: string, name: string, replace: (body: string, element: string) => string): string {
  const opening = new RegExp(`<${name}(?=[\\s/>])[^>]*>`, 'gi')
  return replaceBlocks(html, opening, new RegExp(`</${name}\\s*>`, 'gi'), replace)
}

/** What is never closed stays. */
function replaceBlocks(
  html: string,
  opening: RegExp,
  closing: RegExp,
  replace: (body: string, block: string) => string,
): string {
  const kept: string[] = []
  let from = 0
  for (const { start, end, body } of findBlocks(upToLastTag(html), opening, () => closing)) {
    kept.push(html.slice(from, start), replace(body, html.slice(start, end)))
    from = end
  }
  return kept.join('') + html.slice(from)
}

/** Where no ">" follows there is no tag, but a pattern would look for it from every "<" to the end of the page. */
export function upToLastTag(html: string): string {
  return html.slice(0, html.lastIndexOf('>') + 1)
}
