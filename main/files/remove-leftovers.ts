import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isProcessRunning } from '../programs/is-process-running.ts'

/**
 * A process that is killed while it writes leaves its temporary file, perhaps with the text of a chat that the user deletes
 * later, or in a folder of the user's own. The next one that writes in the folder removes it. `temporaryName` finds the
 * number of the process in such a name.
 */
export function removeLeftovers(folder: string, temporaryName: RegExp): void {
  try {
    for (const name of readdirSync(folder)) {
      const writer = Number(temporaryName.exec(name)?.[1])
      if (writer && !isOtherRunningProcess(writer)) rmSync(join(folder, name), { force: true })
    }
  } catch {
    // A folder that may be written but not listed, or is not there yet: the write itself still works.
  }
}

function isOtherRunningProcess(pid: number) {
  // An earlier process may have had the number of this one, which has not begun to write.
  return pid !== process.pid && isProcessRunning(pid)
}
