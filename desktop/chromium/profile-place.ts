import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

const SNAP = /^(?:exec )?\/snap\/bin\/([\w-]+)/m
/** Ubuntu starts its Chromium with a script of a few lines. */
const SCRIPT_BYTES = 4_096

/**
 * Where a browser keeps its profiles: with the app's data. One that came as a snap, as Chromium does on Ubuntu, is let into no
 * hidden folder of the user, and that is where the data usually lies; it has a folder of its own.
 */
export function locateProfiles(userDataFolder: string, executable: string | null, homeFolder = homedir()): string {
  const [, snap] = (executable && SNAP.exec(`${executable}\n${readStart(executable)}`)) || []
  if (!snap) return join(userDataFolder, 'chromium')
  const name = createHash('sha256').update(userDataFolder).digest('hex').slice(0, 32)
  return join(homeFolder, 'snap', snap, 'common', 'tarvio', name)
}

function readStart(path: string): string {
  try {
    const file = openSync(path, 'r')
    try {
      const start = Buffer.alloc(SCRIPT_BYTES)
      return start.toString('latin1', 0, readSync(file, start))
    } finally {
      closeSync(file)
    }
  } catch {
    return '' // whoever starts it is told why that fails
  }
}
