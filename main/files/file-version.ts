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
