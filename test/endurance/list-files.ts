import { readdirSync } from 'node:fs'
import { join, relative } from 'node:path'

/** The paths of all files below a folder, hidden ones too, but for those below the excluded paths. */
export function listFiles(folder: string, exclude: string[] = []): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
    .filter((path) => !exclude.some((excluded) => path.startsWith(excluded)))
}
