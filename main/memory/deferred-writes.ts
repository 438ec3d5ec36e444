import type { DatabaseSync } from 'node:sqlite'
import { errorMessage } from '../../window-bridge/result.ts'
import { inTransaction } from '../in-transaction.ts'

type Write = (db: DatabaseSync) => void

type Dependencies = {
  /** Undefined once the file is closed; then nothing is written any more. */
  openFile: (path: string) => DatabaseSync | undefined
  log: (message: string) => void
}

/**
 * Writes that nobody waits for. They happen on the next turn, together for each file: a hundred writes one by one would hold up
 * the app a hundred times as long.
 */
export class DeferredWrites {
  readonly #dependencies: Dependencies
  #waiting = new Map<string, Write[]>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  add(path: string, write: Write): void {
    if (this.#waiting.size === 0) setImmediate(() => this.#run())
    const writes = this.#waiting.get(path)
    if (writes) writes.push(write)
    else this.#waiting.set(path, [write])
  }

  #run() {
    const files = this.#waiting
    this.#waiting = new Map()
    for (const [path, writes] of files) {
      this.#attempt(() => {
        const db = this.#dependencies.openFile(path)
        if (db) inTransaction(db, () => this.#runAll(db, writes))
      })
    }
  }

  #runAll(db: DatabaseSync, writes: Write[]) {
    for (const write of writes) this.#attempt(() => inTransaction(db, () => write(db)))
  }

  #attempt(run: () => void) {
    try {
      run()
    } catch (error) {
      this.#dependencies.log(`[memory] use not counted: ${errorMessage(error)}`)
    }
  }
}
