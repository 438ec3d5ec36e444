import { randomUUID } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isNumber, isText, recordOf } from '../../window-bridge/shapes.ts'
import { withFolderLock } from './folder-lock.ts'
import { readJsonFile } from './read-json-file.ts'

const LOCK_TIMEOUT_MS = 30_000
const RETRY_MS = 50

/**
 * For work that takes a while and that only one process may do at a time, such as renewing a token that is good for one
 * renewal. The lock of a process that has died no longer counts after 30 seconds; longer work must not be done under it.
 */
export async function withLockFile<Answer>(path: string, work: () => Promise<Answer>): Promise<Answer> {
  const holder = randomUUID()
  while (!takeLock(path, holder)) await wait(RETRY_MS)
  try {
    return await work()
  } finally {
    releaseLock(path, holder)
  }
}

type LockRecord = { holder: string; takenAt: number }
const isLockRecord = recordOf<LockRecord>({ holder: isText, takenAt: isNumber })

function takeLock(path: string, holder: string): boolean {
  return withFolderLock(dirname(path), () => {
    const lock = readLock(path)
    // The clock may have been set back since.
    if (lock && Math.abs(Date.now() - lock.takenAt) < LOCK_TIMEOUT_MS) return false
    writeFileSync(path, JSON.stringify({ holder, takenAt: Date.now() }), { mode: 0o600 })
    return true
  })
}

function releaseLock(path: string, holder: string) {
  withFolderLock(dirname(path), () => {
    if (readLock(path)?.holder === holder) rmSync(path, { force: true })
  })
}

function readLock(path: string): LockRecord | null {
  const file = readJsonFile(path)
  return file.ok && isLockRecord(file.value) ? file.value : null
}
