import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, realpathSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const TEMPORARY_NAME = /\.(\d+)-[0-9a-f-]{36}\.tmp$/
const tidiedFolders = new Set<string>()

/**
 * Writes a file whole or not at all: after a crash or on a full disk the earlier content still stands. Creates missing
 * folders. Without a `mode` an existing file keeps its own.
 */
export function writeFileAtomically(path: string, content: string | Uint8Array, mode?: number): void {
  const existing = statSync(path, { throwIfNoEntry: false })
  const target = existing ? realpathSync(path) : path // a file that the user linked elsewhere stays a link
  const temporary = `${target}.${process.pid}-${randomUUID()}.tmp`
  mkdirSync(dirname(target), { recursive: true })
  removeLeftovers(dirname(target))
  try {
    writeFileSync(temporary, content, { mode: mode ?? (existing ? existing.mode & 0o777 : 0o666), flush: true })
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/**
 * A process that is killed while it writes leaves its temporary file, perhaps with the text of a chat that the user deletes
 * later, or in a folder of the user's own. The next one that writes in the folder removes it.
 */
function removeLeftovers(folder: string) {
  if (tidiedFolders.has(folder)) return
  tidiedFolders.add(folder)
  try {
    for (const name of readdirSync(folder)) {
      const writer = Number(TEMPORARY_NAME.exec(name)?.[1])
      if (writer && !isOtherRunningProcess(writer)) rmSync(join(folder, name), { force: true })
    }
  } catch {
    // A folder that may be written but not listed: the write itself still works.
  }
}

function isOtherRunningProcess(pid: number) {
  if (pid === process.pid) return false // an earlier process had the same number: this one writes without interruption
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
