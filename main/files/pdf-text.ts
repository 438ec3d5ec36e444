import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { getDocumentProxy } from 'unpdf'
import { oneLine } from '../../window-bridge/one-line.ts'

/** A book may have thousands of pages, and nobody waits much longer for the text. */
const MAX_READING_MS = 10_000
/** Apps that scan with a phone's camera print it on each page, which holds no other text. */
const SCANNER_MARK = /^\s*scanned (?:by|with) [\w ]{1,30}\s*$/i

/** Chinese, Japanese and Korean documents often only name the table that tells which characters they hold. */
const CHARACTER_TABLES = {
  cMapUrl: fileURLToPath(new URL('./pdf-character-tables/', import.meta.url)),
  cMapPacked: true,
}

/** Reads on until there are `enough` characters. Each page is marked, since users ask for one by its number. */
export async function readPdf(path: string, enough: number): Promise<string> {
  const end = performance.now() + MAX_READING_MS
  const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0, ...CHARACTER_TABLES })
  const texts: string[] = []
  const withoutText: number[] = []
  const { numPages } = document
  let number = 0
  let length = 0
  while (number < numPages && length <= enough && performance.now() < end) {
    const page = await document.getPage(++number)
    const { items } = await page.getTextContent()
    const words = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
    const printed = words.replace(SCANNER_MARK, '')
    if (!printed.trim()) withoutText.push(number)
    const told = [printed, addedTexts(await page.getAnnotations())].filter((text) => text.trim()).join('\n')
    if (told) texts.push(numPages > 1 ? `[Page ${number}]\n${told}` : told)
    length += told.length
  }
  if (texts.length === 0) return ''
  // Models would take a few slides, or the cover of a scanned contract, for all.
  if (withoutText.length > 0) texts.push(`[truncated: there is no text on page ${withoutText.join(', ')}]`)
  if (number < numPages) texts.push(`[truncated after ${number} of ${numPages} pages]`)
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
