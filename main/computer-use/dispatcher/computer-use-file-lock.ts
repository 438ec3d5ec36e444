import { mkdirSync, rmSync, statSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

const STALE_AFTER_MS = 300_000
const RENEWAL_INTERVAL_MS = 60_000
const POLL_INTERVAL_MS = 200

type Lock = { ok: true; release(): void } | { ok: false; reason: string }

/** Keeps other copies of the app from handing out a desktop task meanwhile: a folder, which only one of them can create. */
export class ComputerUseFileLock {
  readonly lockPath: string
  readonly #log: (message: string) => void

  constructor({ environment, log }: { environment: NodeJS.ProcessEnv; log: (message: string) => void }) {
    const folder = environment['TARVIO_USER_DATA_PATH']
    this.lockPath = folder ? join(folder, 'computer-use.lock') : join(tmpdir(), 'tarvio-computer-use.lock')
    this.#log = log
  }

  /** Rejects when the signal fires. */
  async acquire(timeoutMs: number, signal?: AbortSignal): Promise<Lock> {
    const deadline = Date.now() + timeoutMs
    do {
      this.#removeStaleLock()
      try {
        mkdirSync(this.lockPath)
        return { ok: true, release: this.#hold() }
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') {
          return { ok: false, reason: `unexpected lock error: ${error}` }
        }
      }
      await wait(POLL_INTERVAL_MS, undefined, { signal })
    } while (Date.now() < deadline)
    return { ok: false, reason: `lock acquire timed out after ${timeoutMs}ms` }
  }

  /** Its holder has crashed: the others renew it. */
  #removeStaleLock() {
    const lock = statSync(this.lockPath, { throwIfNoEntry: false })
    if (!lock || Date.now() - lock.mtimeMs <= STALE_AFTER_MS) return
    this.#log(`[dispatcher] stale lock detected at ${this.lockPath} (mtime ${lock.mtimeMs}), force-taking`)
    this.#remove()
  }

  #hold(): () => void {
    const { ino } = statSync(this.lockPath)
    const isOwn = () => statSync(this.lockPath, { throwIfNoEntry: false })?.ino === ino
    const renewal = setInterval(() => {
      const now = new Date()
      if (isOwn()) utimesSync(this.lockPath, now, now)
    }, RENEWAL_INTERVAL_MS).unref()
    return () => {
      clearInterval(renewal)
      if (isOwn()) this.#remove()
    }
  }

  #remove() {
    rmSync(this.lockPath, { recursive: true, force: true })
  }
}
