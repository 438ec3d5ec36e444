import { readFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { extractText, getDocumentProxy } from 'unpdf'
import { errorMessage } from '../../window-bridge/result.ts'

const PAGES = Array.from({ length: 20 }, (_, index) => index + 1)

try {
  const file = await readFile(workerData as string)
  const document = await getDocumentProxy(new Uint8Array(file), { verbosity: 0 })
  const { text } = await extractText(document, { pages: PAGES })
  parentPort!.postMessage(text.filter((page) => page.trim()).join('\n'))
} catch (error) {
  throw new Error(errorMessage(error)) // the library's own errors do not survive the way out of the thread
}
