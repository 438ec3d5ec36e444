/**
 * Measures how long the app stands still. It asks one of the app's servers for a small answer again and again, in a thread of
 * its own, since the trial's own one is often busy itself. While other programs have the processors, the time does not count.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'

const ASK_EVERY_MS = 50

export class PauseWatch {
  readonly #worker: Worker

  /** `pid` is the app's. */
  constructor(address: string, pid: number) {
    this.#worker = new Worker(import.meta.filename, { workerData: { address, pid } })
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

/** How long a thread has waited for a processor so far. Only Linux tells. */
function readQueuedMs(thread: string): number {
  try {
    return Number(readFileSync(`/proc/${thread}/schedstat`, 'utf8').split(' ')[1]) / 1e6
  } catch {
    return 0
  }
}

if (!isMainThread && parentPort) {
  const { address, pid } = workerData
  const now = () => performance.now() - readQueuedMs(`${pid}/task/${pid}`) - readQueuedMs('thread-self')
  let longest = 0
  parentPort.on('message', () => {
    parentPort!.postMessage(longest)
    longest = 0
  })
  while (true) {
    const startedAt = now()
    await fetch(address).then(
      (answer) => answer.text(),
      () => {},
    )
    longest = Math.max(longest, now() - startedAt)
    await wait(ASK_EVERY_MS)
  }
}
