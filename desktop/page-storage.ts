import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** With so much room, a browser still opens what its pages have stored. */
const NEEDED_BYTES = 250_000

/**
 * On a full disk a browser cannot open what its pages have stored, such as the user's settings, and deletes it. So it is put
 * aside until there is room again. No browser may have `profile` open.
 */
export function keepPageStorage(profile: string, isDiskFull = hasNoRoom(profile)): void {
  const storage = join(profile, 'Local Storage')
  const kept = `${storage} of before the disk was full`
  try {
    if (isDiskFull && existsSync(storage) && !existsSync(kept)) renameSync(storage, kept)
    if (isDiskFull || !existsSync(kept)) return
    rmSync(storage, { recursive: true, force: true })
    renameSync(kept, storage)
  } catch (error) {
    console.warn(`[desktop] what the pages have stored was not moved: ${(error as Error).message}`)
  }
}

function hasNoRoom(folder: string): boolean {
  if (!existsSync(folder)) return false
  const probe = join(folder, 'room')
  try {
    writeFileSync(probe, new Uint8Array(NEEDED_BYTES))
    return false
  } catch (error) {
    return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
  } finally {
    rmSync(probe, { force: true })
  }
}
