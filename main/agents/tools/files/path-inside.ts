import { isAbsolute, relative, resolve } from 'node:path'
import { findRealPath } from '../../../files/find-real-path.ts'

/** Whether `target` really lies in `root`: a project from elsewhere may bring a link to any place of the user. */
export function isPathInside(root: string, target: string): boolean {
  return isNamedInside(findRealPath(resolve(root)), findRealPath(resolve(target)))
}

/** The same by the names alone, whatever is a link. One that begins with two dots counts as outside. */
export function isNamedInside(root: string, target: string): boolean {
  const way = relative(resolve(root), resolve(target))
  return !way.startsWith('..') && !isAbsolute(way)
}
