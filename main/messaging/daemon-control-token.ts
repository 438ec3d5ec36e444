import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { withFolderLock } from '../files/folder-lock.ts'
import { writeFileAtomically } from '../files/write-file-atomically.ts'

/**
 * By this token the app and the messaging daemon know each other, in both directions. It stands in the account's folder, where
 * the daemon reads it too.
 */
export function readOrCreateDaemonControlToken(userDataFolder: string): string {
  const path = join(userDataFolder, 'daemon-control-token')
  return readToken(path) || createToken(path)
}

/** null when the app has not made one yet: there is no daemon either then. */
export function readDaemonControlToken(userDataFolder: string): string | null {
  return readToken(join(userDataFolder, 'daemon-control-token')) || null
}

function createToken(path: string): string {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  return withFolderLock(dirname(path), () => {
    const other = readToken(path) // another instance of the app may have been quicker
    if (other) return other
    const token = randomBytes(32).toString('hex')
    writeFileAtomically(path, token, 0o600)
    return token
  })
}

/** Empty when there is none. */
function readToken(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch {
    return ''
  }
}
