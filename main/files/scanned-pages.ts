import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import { type ExtractedImage, extractImages, getDocumentProxy } from 'unpdf'
import { MAX_SIDE } from './smaller-picture.ts'

/** Each costs a model as much as two pages of text. */
const MAX_PAGES = 5
/** A large scan takes seconds for each page. */
const MAX_READING_MS = 8_000
/** Far more than a fine scan has. A small file may name a picture that fills the memory, and with it ends the app. */
const MAX_PIXELS = 80_000_000

/** How the first pages of a PDF file look that holds pictures alone, such as a letter from a scanner. As JPEG in Base64. */
export type ScannedPages = { pages: string[]; pageCount: number }

export async function readScannedPages(path: string): Promise<ScannedPages> {
  const end = performance.now() + MAX_READING_MS
  const options = { verbosity: 0, maxImageSize: MAX_PIXELS }
  const document = await getDocumentProxy(new Uint8Array(await readFile(path)), options)
  const { numPages: pageCount } = document
  const pages: string[] = []
  for (let number = 1; number <= Math.min(MAX_PAGES, pageCount) && performance.now() < end; number++) {
    const images = await extractImages(document, number)
    if (images.length === 0) break
    const { view, rotate } = await document.getPage(number)
    const page = sharp(await putTogether(images, view)).rotate(rotate)
    pages.push((await page.jpeg({ quality: 85 }).toBuffer()).toString('base64'))
  }
  return { pages, pageCount }
}

/** Many office scanners write a page as several pictures: strips, or the letters apart from the paper. */
function putTogether(images: ExtractedImage[], [left = 0, bottom = 0, right = 0, top = 0]: number[]): Promise<Buffer> {
  const scale = MAX_SIDE / Math.max(right - left, top - bottom)
  const width = Math.ceil((right - left) * scale)
  const height = Math.ceil((top - bottom) * scale)
  const sizeWithin = (max: number, length: number) => Math.min(Math.max(1, Math.round(length * scale)), max)
  const parts = images.map(async ({ data, bounds, width: columns, height: rows }) => ({
    input: await sharp(data, { raw: { width: columns, height: rows, channels: 4 } })
      .resize(sizeWithin(width, bounds.width), sizeWithin(height, bounds.height), { fit: 'inside' })
      .png({ compressionLevel: 1 })
      .toBuffer(),
    left: Math.round((bounds.x - left) * scale),
    top: Math.round((top - bounds.y - bounds.height) * scale),
  }))
  const paper = sharp({ create: { width, height, channels: 3, background: 'white' } })
  return Promise.all(parts).then((pictures) => paper.composite(pictures).png({ compressionLevel: 1 }).toBuffer())
}
