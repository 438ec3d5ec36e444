import { statSync } from 'node:fs'

/** Changes with each write of the file, whichever process did it. Empty while there is none that can be looked at. */
export function readFileVersion(path: string): string {
  try {
    const { ino, size, mtimeNs } = statSync(path, { bigint: true })
    return `${ino} ${size} ${mtimeNs}`
  } catch {
    return ''
  }
}

/** Whoever writes the whole text would undo what was written since. What is gone has nothing to lose. */
export function hasChangedSince(path: string, version: string): boolean {
  const current = readFileVersion(path)
  return current !== '' && current !== version
}
