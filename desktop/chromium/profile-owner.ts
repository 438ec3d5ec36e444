import { readlinkSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

/**
 * Answers the process that the lock of a browser's folder names. A browser that was killed leaves its lock behind, and the next
 * one takes it over only while the computer has the same name; else it would wait for an end that never comes.
 */
export function readProfileOwner(userDataFolder: string): number | null {
  const lock = join(userDataFolder, 'SingletonLock')
  try {
    const [, computer, processId] = /^(.*)-(\d+)$/.exec(readlinkSync(lock)) ?? []
    if (computer === hostname()) return Number(processId)
    rmSync(lock)
  } catch {
    // There is none.
  }
  return null
}
