/**
 * Measures how long the app stands still. It asks one of the app's servers for a small answer again and again, in a thread of
 * its own, since the trial's own one is often busy itself.
 */
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'

const ASK_EVERY_MS = 50

export class PauseWatch {
  readonly #worker: Worker

  constructor(address: string) {
    this.#worker = new Worker(import.meta.filename, { workerData: address })
  }

  /** In milliseconds, since it was last asked for. */
  async takeLongest(): Promise<number> {
    this.#worker.postMessage('take')
    const [longest] = await once(this.#worker, 'message')
    return longest
  }

  stop(): Promise<unknown> {
    return this.#worker.terminate()
  }
}

if (!isMainThread && parentPort) {
  let longest = 0
  parentPort.on('message', () => {
    parentPort!.postMessage(longest)
    longest = 0
  })
  while (true) {
    const startedAt = performance.now()
    await fetch(workerData).then(
      (answer) => answer.text(),
      () => {},
    )
    longest = Math.max(longest, performance.now() - startedAt)
    await wait(ASK_EVERY_MS)
  }
}
