/** Where every process of the app begins. `start.ts` goes on, as `scripts/build-main.ts` has built it. */
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'

// Node keeps what it has made of the source, which halves the time of every later start.
enableCompileCache(join(import.meta.dirname, '../build/node-cache'))
await import(new URL('../build/main/start.js', import.meta.url).href)
