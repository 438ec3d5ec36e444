import { decodeNumbered, replaceElement, upToLastTag, withoutElement, withoutUnseen } from './html-text.ts'

const UNREAD_ELEMENTS = ['nav', 'footer']
const ENTITIES = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'" }
const HREF = /^<a\s(?:[^>]*\s)?href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i
const MIN_TEXT_LENGTH = 200
/** Stands for a blank where others are trimmed. */
const INDENT = '\ue000'

/**
 * What a reader of the page would see, each piece of text on a line of its own. Its links tell where they lead if the address of the
 * page is given.
 */
export function readableText(html: string, address?: string): string {
  const read = UNREAD_ELEMENTS.reduce((rest, name) => withoutElement(rest, name), withoutUnseen(html))
  const plain = replaceElement(withoutPageHeader(read), 'pre', plainCode)
  const visible = address ? withAddresses(plain, address) : plain
  const tagged = upToLastTag(visible)
  const text = tagged.replace(/<[^>]+>/g, '\n') + visible.slice(tagged.length)
  return decodeEntities(text)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n')
    .replaceAll(INDENT, ' ')
}

/** For a page whose scripts make its text: it has a title, and perhaps a sentence on them. */
export function needsBrowser(html: string, text: string): boolean {
  return text.length < MIN_TEXT_LENGTH && /<script/i.test(html)
}

/** Its colours cut each line of code into words, and without its indentation YAML or Python means something else. */
function plainCode(html: string): string {
  const lines = html.replace(/<(?:br|\/div|\/li|\/p|\/tr)\b[^<>]*>/gi, '\n').replace(/<[^<>]+>/g, '')
  return `\n${lines.replace(/^[ \t]+/gm, ({ length }) => INDENT.repeat(length))}\n`
}

/** Each once, behind the first words that lead there: on many pages a title, its picture and its summary are links. */
function withAddresses(html: string, page: string): string {
  const told = new Set<string>()
  return replaceElement(html, 'a', (body, element) => {
    const [, quoted, single, bare] = HREF.exec(element) ?? []
    const href = decodeEntities(quoted ?? single ?? bare ?? '#')
    const address = href.startsWith('#') ? '' : (URL.parse(href, page)?.href ?? '')
    const isPicture = !body.replace(/<[^<>]*>/g, '').trim()
    if (isPicture || told.has(address) || !address.startsWith('http')) return element
    told.add(address)
    return `<a>${body} (${address})</a>`
  })
}

/** That of an article tells its title, its author and its date. */
function withoutPageHeader(html: string): string {
  const start = html.search(/<(?:main|article)[\s>]/i)
  return start < 0 ? withoutElement(html, 'header') : withoutElement(html.slice(0, start), 'header') + html.slice(start)
}

function decodeEntities(text: string): string {
  const named = Object.entries(ENTITIES).reduce((rest, [entity, character]) => rest.replaceAll(entity, character), text)
  return decodeNumbered(named)
}
