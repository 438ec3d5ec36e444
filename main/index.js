/** Where every process of the app begins. `start.ts` goes on, as `scripts/build-main.ts` has built it. */
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { newestBuild } from '../desktop/newest-build.js'

// Node keeps what it has made of the source, which halves the time of every later start.
enableCompileCache(join(import.meta.dirname, '../build/node-cache'))
await import(pathToFileURL(join(newestBuild('main-process'), 'start.js')).href)
