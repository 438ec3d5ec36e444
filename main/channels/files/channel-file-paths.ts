/** Where a channel's files lie. Nothing that a member names may lead out of the channel's folder, or of a linked one. */
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { findRealPath } from '../../files/find-real-path.ts'

/** The path of an uploaded file's copy. Throws what to tell the member. */
export function resolveBlobPath(channelFolder: string, blobPath: string): string {
  if (!blobPath) throw new Error('Invalid blob path: empty.')
  if (blobPath.includes('..')) throw new Error('Invalid blob path: ".." not allowed.')
  if (/^[/\\]/.test(blobPath)) throw new Error('Invalid blob path: must be relative to the channel dir.')
  const path = resolve(channelFolder, blobPath)
  if (!isInside(channelFolder, path)) throw new Error('Invalid blob path: escapes channel directory.')
  return path
}

/** The real path of something in a linked folder, which need not exist yet. Throws what to tell the member. */
export function resolveSubPath(folder: string, subPath: unknown): string {
  if (typeof subPath !== 'string') throw new Error('subPath must be a string.')
  const trimmed = subPath.trim()
  if (/^[/\\]/.test(trimmed)) throw new Error(String.raw`subPath must be relative (no leading "/" or "\\").`)
  const segments = trimmed.split('/').join(sep).split(sep)
  if (segments.includes('..')) throw new Error('subPath must not contain ".." segments.')
  const path = findRealPath(resolve(folder, ...segments))
  if (!isInside(findRealPath(folder), path)) throw new Error('subPath escapes the linked folder.')
  return path
}

/** How the pages name a path in a linked folder. */
export function subPathIn(folder: string, path: string): string {
  return relative(folder, path).split(sep).join('/')
}

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}
