import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'

/** What does not exist yet is created where the nearest folder above really lies, or where a link to it points. */
export function findRealPath(path: string): string {
  try {
    return realpathSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ELOOP') throw error
  }
  const parent = dirname(path)
  if (parent === path) return path
  const folder = findRealPath(parent)
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()
  return isLink ? findRealPath(resolve(folder, readlinkSync(path))) : join(folder, basename(path))
}
