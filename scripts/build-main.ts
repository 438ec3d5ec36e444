/**
 * Joins the modules of the main process into a few files, since Node takes longer to find a thousand of them than to run them.
 * Threads and helper programs of the app run from the sources.
 */
import { renameSync, rmSync } from 'node:fs'
import { dirname, relative, resolve } from 'node:path'
import { build, type Plugin } from 'vite'

const RESULT = resolve('build/main')
const NEW = resolve(`build/new-main-${process.pid}`)

/** A module looks beside itself for its threads and texts, and they stay where they are. */
const ownPlaces: Plugin = {
  name: 'own-places',
  enforce: 'pre',
  transform(code, module) {
    const fromResult = (path: string) => relative(RESULT, path).replaceAll('\\', '/')
    return code
      .replaceAll('import.meta.dirname', `(import.meta.dirname + '/${fromResult(dirname(module))}')`)
      .replaceAll('import.meta.url', `new URL('${fromResult(module)}', import.meta.url).href`)
  },
}

await build({
  configFile: false,
  logLevel: 'warn',
  publicDir: false,
  plugins: [ownPlaces],
  build: {
    ssr: 'main/start.ts',
    outDir: NEW,
    target: 'node24',
    minify: false,
    rolldownOptions: { output: { entryFileNames: '[name].js', chunkFileNames: '[name].js' } },
  },
})
rmSync(RESULT, { recursive: true, force: true })
renameSync(NEW, RESULT)
