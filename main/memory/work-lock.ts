import { existsSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { isProcessRunning } from '../programs/is-process-running.ts'

/**
 * Keeps two runs of the same work apart, in this process and between processes. Its file holds the number of the process that
 * is at work. Otherwise the file is empty, and its time says when the work was last done.
 */
export class WorkLock {
  readonly #path: string
  /** From before this run. */
  #lastDoneAt = 0

  constructor(path: string) {
    this.#path = path
  }

  /** 0 when the work was never done. */
  readLastDoneAt(): number {
    return statSync(this.#path, { throwIfNoEntry: false })?.mtimeMs ?? 0
  }

  /** False while a process is at work, which may be this one. Throws when the folder is gone. */
  tryAcquire(): boolean {
    if (existsSync(this.#path) && isProcessRunning(this.#readHolder())) return false
    this.#lastDoneAt = this.readLastDoneAt()
    writeFileSync(this.#path, String(process.pid))
    return this.#readHolder() === process.pid
  }

  /** The work is done. */
  release(): void {
    if (existsSync(this.#path)) writeFileSync(this.#path, '')
  }

  /** The work failed: it counts as last done when it was before. */
  rollBack(): void {
    if (!existsSync(this.#path)) return
    if (this.#lastDoneAt > 0) {
      writeFileSync(this.#path, '')
      utimesSync(this.#path, this.#lastDoneAt / 1_000, this.#lastDoneAt / 1_000)
    } else rmSync(this.#path, { force: true })
  }

  #readHolder(): number {
    const text = readFileSync(this.#path, 'utf8').trim()
    return /^\d{1,10}$/.test(text) ? Number(text) : 0
  }
}
