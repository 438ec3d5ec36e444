import { constants, copyFileSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'

type Backup = { folder: string; name: string; subject: string; now: number; log: (message: string) => void }

/**
 * Copies all that an account owns beside it, before its chart is changed. At one go, since its databases are open; where the
 * file system can, both copies share their blocks. Answers the new folder, and throws when the copy is not complete.
 */
export function backUpAccount({ folder, name, subject, now, log }: Backup): string {
  const backup = `${folder}.${name}-${new Date(now).toISOString().replace(/[:.]/g, '-')}`
  try {
    log(`[${subject}] backup: ${copyFiles(folder, backup)} files → ${backup}`)
    return backup
  } catch (error) {
    log(`[${subject}] BACKUP FAILED — aborting migration. Error: ${errorMessage(error)}`)
    rmSync(backup, { recursive: true, force: true }) // on a full disk each start would leave another piece
    throw error
  }
}

/** Regular files alone, links among them left out. */
function copyFiles(from: string, to: string): number {
  mkdirSync(to, { recursive: true })
  let count = 0
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    if (entry.isDirectory()) count += copyFiles(source, target)
    else if (entry.isFile()) {
      copyFileSync(source, target, constants.COPYFILE_FICLONE)
      count++
    }
  }
  return count
}
