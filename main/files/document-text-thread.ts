import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../window-bridge/result.ts'

const { path, enough } = workerData as { path: string; enough: number }
try {
  const read = /\.pdf$/i.test(path)
    ? (await import('./pdf-text.ts')).readPdf
    : (await import('./word-text.ts')).readWord
  parentPort!.postMessage(await read(path, enough))
} catch (error) {
  throw new Error(errorMessage(error)) // the libraries' own errors do not survive the way out of the thread
}
