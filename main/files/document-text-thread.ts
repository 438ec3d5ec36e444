import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../window-bridge/result.ts'

export type Reading = { path: string; wanted: 'text' | 'pictures'; enough?: number }

const { path, wanted, enough = Infinity } = workerData as Reading
try {
  parentPort!.postMessage(await read())
} catch (error) {
  throw new Error(errorMessage(error)) // the libraries' own errors do not survive the way out of the thread
}

async function read() {
  if (wanted === 'pictures') return (await import('./scanned-pages.ts')).readScannedPages(path)
  if (/\.pdf$/i.test(path)) return (await import('./pdf-text.ts')).readPdf(path, enough)
  return (await import('./word-text.ts')).readWord(path)
}
