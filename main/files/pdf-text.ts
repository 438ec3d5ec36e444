import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { getDocumentProxy } from 'unpdf'
import { oneLine } from '../../window-bridge/one-line.ts'

const MAX_PAGES = 20

/** Chinese, Japanese and Korean documents often only name the table that tells which characters they hold. */
const CHARACTER_TABLES = {
  cMapUrl: fileURLToPath(new URL('./pdf-character-tables/', import.meta.url)),
  cMapPacked: true,
}

export async function readPdf(path: string): Promise<string> {
  const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0, ...CHARACTER_TABLES })
  const texts: string[] = []
  const withoutText: number[] = []
  for (let number = 1; number <= Math.min(MAX_PAGES, document.numPages); number++) {
    const page = await document.getPage(number)
    const { items } = await page.getTextContent()
    const printed = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
    if (!printed.trim()) withoutText.push(number)
    texts.push(...[printed, addedTexts(await page.getAnnotations())].filter((text) => text.trim()))
  }
  if (texts.length === 0) return ''
  // Models would take a few slides, or the cover of a scanned contract, for all.
  if (withoutText.length > 0) texts.push(`[truncated: there is no text on page ${withoutText.join(', ')}]`)
  if (document.numPages > MAX_PAGES) texts.push(`[truncated after ${MAX_PAGES} of ${document.numPages} pages]`)
  return texts.join('\n')
}

/** The parts of the library's annotations that hold words. */
type Annotation = {
  subtype: string
  hidden?: boolean
  password?: boolean
  fieldName?: string
  /** What a reader shows when the pointer rests on the field; its name is often but a number. */
  alternativeText?: string
  fieldValue?: string | string[] | null
  contentsObj?: { str: string }
}

/** What was filled into the fields of a form and noted on the page is no part of its own text. */
function addedTexts(annotations: Annotation[]): string {
  const lines = annotations.flatMap(({ subtype, hidden, password, fieldValue, contentsObj, ...field }) => {
    if (hidden || password || subtype === 'Link') return []
    const value = subtype === 'Widget' ? [fieldValue ?? []].flat().join(', ') : contentsObj?.str
    if (!value?.trim() || value === 'Off') return []
    return subtype === 'Widget'
      ? `[${oneLine(field.alternativeText || field.fieldName || 'Field')}: ${value}]`
      : `[Note: ${value}]`
  })
  return [...new Set(lines)].join('\n') // all buttons of a choice tell the chosen one
}
