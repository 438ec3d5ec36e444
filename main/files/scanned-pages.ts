import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import { extractImages, getDocumentProxy } from 'unpdf'
import { smallerPicture } from './smaller-picture.ts'

/** Each costs a model as much as two pages of text. */
const MAX_PAGES = 5
/** A large scan takes seconds for each page. */
const MAX_READING_MS = 8_000

/** How the first pages of a PDF file look that holds pictures alone, such as a letter from a scanner. As JPEG in Base64. */
export type ScannedPages = { pages: string[]; pageCount: number }

export async function readScannedPages(path: string): Promise<ScannedPages> {
  const end = performance.now() + MAX_READING_MS
  const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0 })
  const { numPages: pageCount } = document
  const pages: string[] = []
  for (let number = 1; number <= Math.min(MAX_PAGES, pageCount) && performance.now() < end; number++) {
    const images = await extractImages(document, number)
    const [scan] = images.sort((one, other) => other.width * other.height - one.width * one.height) // others are logos
    if (!scan) break
    const { data, width, height } = scan
    const picture = await sharp(data, { raw: { width, height, channels: 4 } })
      .rotate((await document.getPage(number)).rotate)
      .flatten({ background: 'white' })
      .jpeg({ quality: 90 })
      .toBuffer()
    pages.push(((await smallerPicture(picture)) ?? picture).toString('base64'))
  }
  return { pages, pageCount }
}
