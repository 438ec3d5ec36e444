/** What is built from the sources, each by a script of its own, which gets the folder to fill. */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'

const SHARED = ['desktop', 'window-bridge', 'package-lock.json']
const BUILDS = [
  { name: 'window-pages', script: 'scripts/build-pages.ts', sources: ['renderer', 'vite.config.ts', ...SHARED] },
  { name: 'main-process', script: 'scripts/build-main.ts', sources: ['main', ...SHARED] },
]
/** An app that runs meanwhile goes on with its own; see `desktop/newest-build.js`. */
const MAX_KEPT = 5

/** In processes of their own, whose memory is free again when they are done. */
export function buildWhatChanged() {
  for (const { name, script, sources } of BUILDS) {
    const folder = resolve('build', name)
    const builds = existsSync(folder) ? readdirSync(folder).sort() : []
    const builtAt = Number(builds.at(-1) ?? 0)
    if (![script, ...sources].some((path) => changedSince(builtAt, path))) continue
    const startedAt = Date.now() // what changes while it is built is not in it
    const unfinished = resolve('build/unfinished', `${name}-${process.pid}`)
    if (spawnSync(process.execPath, [script, unfinished], { stdio: 'inherit' }).status !== 0) process.exit(1)
    mkdirSync(folder, { recursive: true })
    renameSync(unfinished, join(folder, `${startedAt}`))
    for (const build of builds.slice(0, 1 - MAX_KEPT)) rmSync(join(folder, build), { recursive: true, force: true })
    forgetCompiledBefore(Number(builds.at(1 - MAX_KEPT) ?? 0))
  }
}

/** Node never deletes what it has made of a file, and makes it anew when it is still needed. */
function forgetCompiledBefore(time: number) {
  const cache = resolve('build/node-cache')
  if (!existsSync(cache)) return
  for (const entry of readdirSync(cache, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    const file = entry.isFile() && statSync(path, { throwIfNoEntry: false }) // others may be writing there
    if (file && file.mtimeMs < time) rmSync(path, { force: true })
  }
}

/**
 * What counts is when a file came here, since those of an unpacked archive may have been written before the last build. A
 * folder counts too: it changes when a file in it is deleted or renamed.
 */
function changedSince(time: number, path: string): boolean {
  const entry = statSync(path)
  if (entry.ctimeMs > time) return true
  return entry.isDirectory() && readdirSync(path).some((name) => changedSince(time, join(path, name)))
}
