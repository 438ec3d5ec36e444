/**
 * Joins the modules of the main process into a few files, since Node takes longer to find a thousand of them than to run them.
 * Threads and helper programs of the app run from the sources.
 */
import { dirname, relative } from 'node:path'
import { build, type Plugin } from 'vite'

const folder = process.argv[2]!

/** A module looks beside itself for its threads and texts, and they stay where they are. */
const ownPlaces: Plugin = {
  name: 'own-places',
  enforce: 'pre',
  transform(code, module) {
    const fromResult = (path: string) => relative(folder, path).replaceAll('\\', '/')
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
    outDir: folder,
    target: 'node24',
    minify: false,
    rolldownOptions: {
      output: {
        entryFileNames: '[name].js',
        chunkFileNames: '[name].js',
        charset: 'ascii', // V8 keeps a file with any other character in twice the memory, and reads it more slowly
        comments: { jsdoc: false },
      },
    },
  },
})
