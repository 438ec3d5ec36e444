import type { MemoryScope } from '../../window-bridge/memory.ts'
import type { MemoryService } from '../memory/index.ts'
import type { GraphQuery } from '../memory/memory-graph.ts'
import { JsonResult } from './vault-rpc-server.ts'

/** The graph of all memories, made in a thread of its own: 100,000 memories would hold up the app for seconds. */
export async function graphJson(memories: MemoryService, options: { scope?: MemoryScope }): Promise<JsonResult> {
  const query: GraphQuery = { ...options, baseDir: memories.baseDir, now: memories.now() }
  const file = new URL('./graph-json-thread.ts', import.meta.url)
  return new JsonResult(await memories.askThread(file, query))
}
