import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { MemoryScope } from '../../window-bridge/memory.ts'
import type { MemoryService } from '../memory/index.ts'
import type { GraphQuery } from '../memory/memory-graph.ts'
import { JsonResult } from './vault-rpc-server.ts'

/** The graph of all memories, made in a thread of its own: 100,000 memories would hold up the app for seconds. */
export async function graphJson(
  { baseDir, now, closing }: MemoryService,
  options: { scope?: MemoryScope },
): Promise<JsonResult> {
  const query: GraphQuery = { ...options, baseDir, now: now() }
  const thread = new Worker(new URL('./graph-json-thread.ts', import.meta.url), { workerData: query })
  try {
    const [json] = await once(thread, 'message', { signal: closing })
    return new JsonResult(json)
  } finally {
    await thread.terminate()
  }
}
