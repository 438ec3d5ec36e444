import { constants, copyFileSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { sep } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'

type Backup = { folder: string; name: string; subject: string; now: number; log: (message: string) => void }

/**
 * Copies all that an account owns beside it, before its chart is changed. At one go, since its databases are open; where the
 * file system can, both copies share their blocks. Answers the new folder, and throws when the copy is not complete.
 */
export function backUpAccount({ folder, name, subject, now, log }: Backup): string {
  const backup = `${folder}.${name}-${new Date(now).toISOString().replace(/[:.]/g, '-')}`
  try {
    log(`[${subject}] backup: ${copyFiles(Buffer.from(folder), Buffer.from(backup))} files → ${backup}`)
    return backup
  } catch (error) {
    log(`[${subject}] BACKUP FAILED — aborting migration. Error: ${errorMessage(error)}`)
    rmSync(backup, { recursive: true, force: true }) // on a full disk each start would leave another piece
    throw error
  }
}

/** Regular files alone, links among them left out. Some names, as from old archives, are no Unicode: no text can call them. */
function copyFiles(from: Buffer, to: Buffer): number {
  mkdirSync(to, { recursive: true })
  let count = 0
  for (const entry of readdirSync(from, { withFileTypes: true, encoding: 'buffer' })) {
    const [source, target] = [pathIn(from, entry.name), pathIn(to, entry.name)]
    if (entry.isDirectory()) count += copyFiles(source, target)
    else if (entry.isFile()) {
      copyFileSync(source, target, constants.COPYFILE_FICLONE)
      count++
    }
  }
  return count
}

function pathIn(folder: Buffer, name: Buffer): Buffer {
  return Buffer.concat([folder, Buffer.from(sep), name])
}
