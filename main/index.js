/**
 * Where every process of the app begins; `start.ts` goes on. This file alone is JavaScript: for a TypeScript file that is not
 * in the cache yet, Node loads its compiler, which takes longer than all the rest.
 */
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'

// Node keeps what it has made of the source, which halves the time of every later start.
enableCompileCache(join(import.meta.dirname, '../build/node-cache'))
await import('./start.ts')
