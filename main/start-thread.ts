import { join } from 'node:path'
import { Worker, type WorkerOptions } from 'node:worker_threads'

const COMPILE_CACHE = join(import.meta.dirname, '../build/node-cache')

/**
 * Threads run from the sources. Without what Node has compiled of them already, it would load its TypeScript compiler into
 * this process each time, which takes longer than most of them work and more memory.
 */
export function startThread(file: URL, options: WorkerOptions = {}): Worker {
  const thread = new Worker(file, { ...options, env: { ...process.env, NODE_COMPILE_CACHE: COMPILE_CACHE } })
  // Whoever waits for the thread hears of its failure. Once nobody does, since its account was left and its files are gone,
  // it must not count as one of the whole app.
  return thread.on('error', () => {})
}
