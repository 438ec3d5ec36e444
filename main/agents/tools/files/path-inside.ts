import { isAbsolute, relative, resolve } from 'node:path'

/** Whether an agent may go there from `root`. Links are followed, and a name that begins with two dots counts as outside. */
export function isPathInside(root: string, target: string): boolean {
  const way = relative(resolve(root), resolve(target))
  return !way.startsWith('..') && !isAbsolute(way)
}
