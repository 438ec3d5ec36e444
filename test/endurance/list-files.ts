import { readdirSync } from 'node:fs'
import { join } from 'node:path'

/** Empty when there is no such folder. Where one of them goes meanwhile, as processes do, a glob would find none at all. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** The paths of all files below a folder, hidden ones too. The excluded paths are not even read: what lies there may just be going. */
export function listFiles(folder: string, exclude: string[] = [], below = ''): string[] {
  return readdirSync(join(folder, below), { withFileTypes: true }).flatMap((entry) => {
    const path = join(below, entry.name)
    if (exclude.some((excluded) => path.startsWith(excluded))) return []
    return entry.isDirectory() ? listFiles(folder, exclude, path) : entry.isFile() ? [path] : []
  })
}
