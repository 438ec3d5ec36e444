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
  readonly #environment: NodeJS.ProcessEnv
  readonly #log: (message: string) => void

  constructor({ environment, log }: { environment: NodeJS.ProcessEnv; log: (message: string) => void }) {
    this.#environment = environment
    this.#log = log
  }

  /** Changes with the account. */
  get lockPath(): string {
    const folder = this.#environment['TARVIO_USER_DATA_PATH']
    return folder ? join(folder, 'computer-use.lock') : join(tmpdir(), 'tarvio-computer-use.lock')
  }

  /** Rejects when the signal fires. */
  async acquire(timeoutMs: number, signal?: AbortSignal): Promise<Lock> {
    const { lockPath } = this
    const deadline = Date.now() + timeoutMs
    do {
      this.#removeStaleLock(lockPath)
      try {
        mkdirSync(lockPath)
        return { ok: true, release: hold(lockPath) }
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
  #removeStaleLock(path: string) {
    const lock = statSync(path, { throwIfNoEntry: false })
    if (!lock || Date.now() - lock.mtimeMs <= STALE_AFTER_MS) return
    this.#log(`[dispatcher] stale lock detected at ${path} (mtime ${lock.mtimeMs}), force-taking`)
    remove(path)
  }
}

/** Answers what lets go of it. After a long sleep of the computer it may be that of another. */
function hold(path: string): () => void {
  const own = readIdentity(path)
  const isOwn = () => readIdentity(path) === own
  const renew = () => {
    try {
      const now = new Date()
      if (isOwn()) utimesSync(path, now, now)
    } catch {
      // The next minute tries again.
    }
  }
  const renewal = setInterval(renew, RENEWAL_INTERVAL_MS).unref()
  const release = () => {
    clearInterval(renewal)
    process.off('exit', release)
    if (isOwn()) remove(path)
  }
  process.once('exit', release) // or the next start of the app would wait for it
  return release
}

/** With the time of its creation, as the next folder may get the number of a removed one. */
function readIdentity(path: string): string | null {
  const folder = statSync(path, { bigint: true, throwIfNoEntry: false })
  return folder ? `${folder.ino} ${folder.birthtimeNs}` : null
}

function remove(path: string) {
  try {
    rmSync(path, { recursive: true, force: true })
  } catch {
    // Of another user: then it stays taken.
  }
}
