import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const LOCK_TIMEOUT_MS = 2_000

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
  let lock: DatabaseSync | undefined
  try {
    lock = new DatabaseSync(path, { timeout: LOCK_TIMEOUT_MS })
    lock.exec('BEGIN EXCLUSIVE')
    return lock
  } catch {
    lock?.close()
    return undefined
  }
}
