import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const LOCK_TIMEOUT_MS = 5_000
const LOCKED = 5

/**
 * For files that are read, changed and written again, since the desktop app and a headless one may work on the same account.
 * One process at a time does so in a folder. The system takes the lock off when its holder ends, even when it is killed.
 */
export function withFolderLock<Answer>(folder: string, work: () => Answer): Answer {
  mkdirSync(folder, { recursive: true })
  const lock = takeLock(join(folder, '.lock'))
  try {
    return work()
  } finally {
    lock?.close()
  }
}

/** Undefined where there are no locks, as on some network drives: then the work is done without. */
function takeLock(path: string): DatabaseSync | undefined {
  const deadline = performance.now() + LOCK_TIMEOUT_MS
  for (;;) {
    let lock: DatabaseSync | undefined
    try {
      lock = new DatabaseSync(path, { timeout: 0 })
      lock.exec('BEGIN EXCLUSIVE')
      return lock
    } catch (error) {
      lock?.close()
      if ((error as { errcode?: number }).errcode !== LOCKED) return undefined
      if (performance.now() > deadline) throw error
      // SQLite itself would wait longer each time, and somebody else would always come first.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1 + Math.random())
    }
  }
}
