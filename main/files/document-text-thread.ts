import { readFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { inflateRawSync } from 'node:zlib'
import { errorMessage } from '../../window-bridge/result.ts'
import type { Document } from './document-text.ts'

const MAX_PAGES = 20
const PAGES = Array.from({ length: MAX_PAGES }, (_, index) => index + 1)
const MAX_FILE_LENGTH = 100_000_000

const READERS = {
  async pdf(path: string) {
    const { extractText, getDocumentProxy } = await import('unpdf')
    const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0 })
    const { text, totalPages } = await extractText(document, { pages: PAGES })
    const pages = text.filter((page) => page.trim())
    // Models would take a few slides for all.
    if (pages.length > 0 && totalPages > MAX_PAGES) pages.push(`[truncated after ${MAX_PAGES} of ${totalPages} pages]`)
    return pages.join('\n')
  },
  async docx(path: string) {
    const archive = await readFile(path)
    requireModestFiles(archive)
    const { default: mammoth } = await import('mammoth')
    return (await mammoth.extractRawText({ buffer: archive })).value
  },
}

/** A small archive may unpack to more than the memory holds, whatever sizes it tells. */
function requireModestFiles(archive: Buffer) {
  let entry = archive.readUInt32LE(archive.lastIndexOf('PK\x05\x06') + 16)
  while (archive.toString('latin1', entry, entry + 4) === 'PK\x01\x02') {
    const [isPacked, length] = [archive.readUInt16LE(entry + 10) !== 0, archive.readUInt32LE(entry + 20)]
    const file = archive.readUInt32LE(entry + 42)
    const content = file + 30 + archive.readUInt16LE(file + 26) + archive.readUInt16LE(file + 28)
    if (isPacked) inflateRawSync(archive.subarray(content, content + length), { maxOutputLength: MAX_FILE_LENGTH })
    entry += 46 + [28, 30, 32].reduce((sum, field) => sum + archive.readUInt16LE(entry + field), 0)
  }
}

const { kind, path } = workerData as Document
try {
  parentPort!.postMessage(await READERS[kind](path))
} catch (error) {
  throw new Error(errorMessage(error)) // the libraries' own errors do not survive the way out of the thread
}
