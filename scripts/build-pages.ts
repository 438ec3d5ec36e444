/** Builds the window pages and the two scripts that put the window bridge into them, one for each desktop host. */
import { join } from 'node:path'
import { build } from 'vite'

const folder = process.argv[2]!

console.log('Building the pages…')
await Promise.all([
  build({ configFile: 'vite.config.ts', logLevel: 'warn', build: { outDir: join(folder, 'pages') } }),
  build(bridgeScript('desktop/chromium/in-page/page-script.ts', 'iife', 'chromium-page-script.js')),
  build(bridgeScript('desktop/electron/preload.ts', 'cjs', 'electron-preload.cjs')),
])

function bridgeScript(entry: string, format: 'iife' | 'cjs', fileName: string) {
  return {
    configFile: false as const,
    logLevel: 'warn' as const,
    publicDir: false as const,
    build: {
      outDir: folder,
      emptyOutDir: false,
      target: 'chrome130',
      lib: { entry, formats: [format], name: 'tarvioPageScript', fileName: () => fileName },
      rolldownOptions: { external: ['electron'] },
    },
  }
}
