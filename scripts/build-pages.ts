/**
 * Builds the window pages and the two scripts that put the window bridge into them, one for each desktop host.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const SOURCES = ['renderer', 'window-bridge', 'desktop', 'vite.config.ts', 'package-lock.json']
const BUILD_MARK = 'build/.pages-built'
const PAGES = 'build/pages'
const NEW_PAGES = `build/new-pages-${process.pid}`

/** In a process of its own, whose memory is free again when the pages are built. */
export function buildPagesIfChanged() {
  if (!changedSince(statSync(BUILD_MARK, { throwIfNoEntry: false })?.mtimeMs ?? 0)) return
  const { status } = spawnSync(process.execPath, [import.meta.filename], { stdio: 'inherit' })
  if (status !== 0) process.exit(1)
}

async function buildPages() {
  console.log('Building the pages…')
  const startedAt = new Date()
  const { build } = await import('vite')
  await Promise.all([
    build({ configFile: 'vite.config.ts', logLevel: 'warn', build: { outDir: resolve(NEW_PAGES) } }),
    build(bridgeScript('desktop/chromium/in-page/page-script.ts', 'iife', 'chromium-page-script.js')),
    build(bridgeScript('desktop/electron/preload.ts', 'cjs', 'electron-preload.cjs')),
  ])
  // Changed at once: the app may be running, and a window that opens meanwhile would find nothing.
  rmSync(PAGES, { recursive: true, force: true })
  renameSync(NEW_PAGES, PAGES)
  writeFileSync(BUILD_MARK, `${startedAt.toISOString()}\n`)
}

function bridgeScript(entry: string, format: 'iife' | 'cjs', fileName: string) {
  return {
    configFile: false as const,
    logLevel: 'warn' as const,
    publicDir: false as const,
    build: {
      outDir: 'build',
      emptyOutDir: false,
      target: 'chrome130',
      lib: { entry, formats: [format], name: 'tarvioPageScript', fileName: () => fileName },
      rolldownOptions: { external: ['electron'] },
    },
  }
}

/** A folder's own time counts too: it changes when a file in it is deleted or renamed. */
function changedSince(time: number): boolean {
  const isNewer = (path: string): boolean => {
    const entry = statSync(path)
    if (entry.mtimeMs > time) return true
    return entry.isDirectory() && readdirSync(path).some((name) => isNewer(join(path, name)))
  }
  return SOURCES.some(isNewer)
}

if (import.meta.main) await buildPages()
