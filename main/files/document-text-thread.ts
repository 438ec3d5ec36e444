import { readFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../window-bridge/result.ts'
import type { Document } from './document-text.ts'

const PAGES = Array.from({ length: 20 }, (_, index) => index + 1)

const READERS = {
  async pdf(path: string) {
    const { extractText, getDocumentProxy } = await import('unpdf')
    const document = await getDocumentProxy(new Uint8Array(await readFile(path)), { verbosity: 0 })
    const { text } = await extractText(document, { pages: PAGES })
    return text.filter((page) => page.trim()).join('\n')
  },
  async docx(path: string) {
    const { default: mammoth } = await import('mammoth')
    return (await mammoth.extractRawText({ path })).value
  },
}

const { kind, path } = workerData as Document
try {
  parentPort!.postMessage(await READERS[kind](path))
} catch (error) {
  throw new Error(errorMessage(error)) // the libraries' own errors do not survive the way out of the thread
}
