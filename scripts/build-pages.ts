/** Builds the window pages and the two scripts that put the window bridge into them, one for each desktop host. */
import { renameSync, rmSync } from 'node:fs'
import { resolve } from 'node:path'
import { build } from 'vite'

const PAGES = 'build/pages'
const NEW_PAGES = `build/new-pages-${process.pid}`

console.log('Building the pages…')
await Promise.all([
  build({ configFile: 'vite.config.ts', logLevel: 'warn', build: { outDir: resolve(NEW_PAGES) } }),
  build(bridgeScript('desktop/chromium/in-page/page-script.ts', 'iife', 'chromium-page-script.js')),
  build(bridgeScript('desktop/electron/preload.ts', 'cjs', 'electron-preload.cjs')),
])
// Changed at once: the app may be running, and a window that opens meanwhile would find nothing.
rmSync(PAGES, { recursive: true, force: true })
renameSync(NEW_PAGES, PAGES)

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
