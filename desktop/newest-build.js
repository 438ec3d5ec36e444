/** JavaScript, since every process begins with it: for TypeScript that is not in the cache yet, Node loads its compiler. */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Each build has a folder of its own, named by its time: an app that runs loads some of its parts later, and they must be of
 * the build that it began with.
 */
export function newestBuild(/** @type {'main-process' | 'window-pages'} */ name) {
  const folder = join(import.meta.dirname, '../build', name)
  const builds = existsSync(folder) ? readdirSync(folder) : [] // unit tests need none
  return join(folder, builds.sort().at(-1) ?? '')
}
