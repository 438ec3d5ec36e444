import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../window-bridge/result.ts'

const path = String(workerData)
try {
  const isPdf = /\.pdf$/i.test(path)
  const read = isPdf ? (await import('./pdf-text.ts')).readPdf : (await import('./word-text.ts')).readWord
  parentPort!.postMessage(await read(path))
} catch (error) {
  throw new Error(errorMessage(error)) // the libraries' own errors do not survive the way out of the thread
}
