/**
 * Threads that load native packages. A process that ends in the middle of that crashes: the package finds its thread taken
 * away under it.
 */
import { type Worker, workerData } from 'node:worker_threads'
import { startThread } from './start-thread.ts'

const MAX_LOADING_MS = 5_000

/** The thread calls `tellLoaded` as soon as its imports are there. Until then the end of the process waits. */
export function startNativeThread(file: URL, data: object): Worker {
  const isLoaded = new Int32Array(new SharedArrayBuffer(4))
  const waitForIt = () => void Atomics.wait(isLoaded, 0, 0, MAX_LOADING_MS)
  process.once('exit', waitForIt)
  return startThread(file, { workerData: { ...data, isLoaded } }).once('exit', () => process.off('exit', waitForIt))
}

export function tellLoaded(): void {
  const { isLoaded } = workerData as { isLoaded: Int32Array }
  Atomics.store(isLoaded, 0, 1)
  Atomics.notify(isLoaded, 0)
}
