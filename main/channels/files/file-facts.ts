import type { Stats } from 'node:fs'
import { extname } from 'node:path'

/** Of packages and versions: thousands of files that no member has written. */
export const SKIPPED_FOLDERS = ['node_modules', '.git']

/** In lower case, with its dot. */
export function extensionOf(name: string): string | null {
  return extname(name).toLowerCase() || null
}

export function writtenOf({ size, mtimeMs }: Stats): { size: number; modifiedAt: number } {
  return { size, modifiedAt: Math.floor(mtimeMs) }
}

/** Throws what to tell the member. A named pipe would keep its reader waiting for ever. */
export function requireRegularFile(stats: Stats): void {
  if (stats.isDirectory()) throw new Error('Path is a directory, not a file.')
  if (!stats.isFile()) throw new Error('Path is not a regular file.')
}
