import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'

const STALE_AFTER_MS = 30 * 60_000

/**
 * A folder that keeps two processes of the app from installing at the same time: only one of them can create it. Jobs of
 * this process share the lock, and the last of them gives it back.
 */
export class BootstrapLock {
  readonly #locateFolder: () => string
  readonly #now: () => number
  #holders = 0

  constructor(locateFolder: () => string, now: () => number) {
    this.#locateFolder = locateFolder
    this.#now = now
  }

  get held(): boolean {
    return this.#holders > 0
  }

  /** False while another process holds it. */
  acquire(reason: string): boolean {
    if (!this.held) {
      const folder = this.#locateFolder()
      mkdirSync(dirname(folder), { recursive: true })
      if (!this.#create(reason)) {
        // One from the future was made before the clock was set back.
        if (Math.abs(this.#now() - createdAt(folder)) <= STALE_AFTER_MS) return false
        rmSync(folder, { recursive: true, force: true })
        if (!this.#create(reason, { recovered: true })) return false
      }
    }
    this.#holders++
    return true
  }

  release() {
    if (this.#holders === 1) this.close()
    else if (this.held) this.#holders--
  }

  close() {
    if (!this.held) return
    this.#holders = 0
    this.#remove()
  }

  #create(reason: string, recovery: { recovered?: true } = {}): boolean {
    const folder = this.#locateFolder()
    try {
      mkdirSync(folder)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
      throw error
    }
    const meta = { pid: process.pid, reason, createdAt: this.#now(), ...recovery }
    try {
      writeFileSync(join(folder, 'meta.json'), JSON.stringify(meta))
      return true
    } catch (error) {
      this.#remove()
      throw error
    }
  }

  #remove() {
    try {
      rmSync(this.#locateFolder(), { recursive: true, force: true })
    } catch {
      // It stays until it is stale.
    }
  }
}

/** A process that was killed between creating the folder and writing into it leaves an empty one. */
function createdAt(folder: string): number {
  const meta = readJsonFile(join(folder, 'meta.json'))
  if (meta.ok && isRecord(meta.value) && typeof meta.value.createdAt === 'number') return meta.value.createdAt
  return statSync(folder).mtimeMs
}
