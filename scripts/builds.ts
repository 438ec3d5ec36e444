/** What is built from the sources, each by a script of its own. */
import { spawnSync } from 'node:child_process'
import { readdirSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const SHARED = ['desktop', 'window-bridge', 'package-lock.json']
const BUILDS = [
  { script: 'scripts/build-pages.ts', mark: 'build/.pages-built', sources: ['renderer', 'vite.config.ts', ...SHARED] },
  { script: 'scripts/build-main.ts', mark: 'build/.main-built', sources: ['main', ...SHARED] },
]

/** In processes of their own, whose memory is free again when they are done. */
export function buildWhatChanged() {
  for (const { script, mark, sources } of BUILDS) {
    const builtAt = statSync(mark, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (![script, ...sources].some((path) => changedSince(builtAt, path))) continue
    const startedAt = new Date() // what changes while it is built is not in it
    if (spawnSync(process.execPath, [script], { stdio: 'inherit' }).status !== 0) process.exit(1)
    writeFileSync(mark, '')
    utimesSync(mark, startedAt, startedAt)
  }
}

/** A folder's own time counts too: it changes when a file in it is deleted or renamed. */
function changedSince(time: number, path: string): boolean {
  const entry = statSync(path)
  if (entry.mtimeMs > time) return true
  return entry.isDirectory() && readdirSync(path).some((name) => changedSince(time, join(path, name)))
}
