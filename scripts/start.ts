/** `npm start`: makes what is missing and opens the app. */
import { resolve } from 'node:path'
import { buildWhatChanged } from './builds.ts'
import { openFloating } from './open-floating.ts'
import { setUp } from './setup.ts'

const flags = process.argv.slice(2)
if (flags.includes('--floating')) {
  buildWhatChanged()
  openFloating(flags.filter((flag) => flag !== '--floating'))
} else {
  setUp()
  await openHere()
}

/** In this very process: another one would take time to start, and memory for as long as the app runs. */
async function openHere() {
  console.log('Starting Tarvio…')
  process.argv[1] = resolve('main/index.js') // by which the app starts itself again
  delete process.env.NODE_COMPILE_CACHE // or the user's own programs would fill the app's cache
  await import('../main/index.js')
}
