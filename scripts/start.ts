/** Opens the app in this very process: another one would take time to start, and memory for as long as the app runs. */
import { resolve } from 'node:path'
import { setUp } from './setup.ts'

setUp()
console.log('Starting Tarvio…')
process.argv[1] = resolve('main/index.js') // by which the app starts itself again
delete process.env.NODE_COMPILE_CACHE // or the user's own programs would fill the app's cache
await import('../main/index.js')
