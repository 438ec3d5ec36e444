import { readdirSync } from 'node:fs'
import { join } from 'node:path'

/** The paths of all files below a folder, hidden ones too. The excluded paths are not even read: what lies there may just be going. */
export function listFiles(folder: string, exclude: string[] = [], below = ''): string[] {
  return readdirSync(join(folder, below), { withFileTypes: true }).flatMap((entry) => {
    const path = join(below, entry.name)
    if (exclude.some((excluded) => path.startsWith(excluded))) return []
    return entry.isDirectory() ? listFiles(folder, exclude, path) : entry.isFile() ? [path] : []
  })
}
