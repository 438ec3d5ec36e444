import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { MemoryScope, PackedMemoryGraph } from '../../window-bridge/memory.ts'
import type { GraphQuery } from './memory-graph.ts'
import type { MemoryService } from './memory-service.ts'

/** The graph of all memories for a page, made in a thread of its own: for 100,000 memories it takes a second. */
export async function packMemoryGraph(
  { baseDir, now, closing }: MemoryService,
  options: { scope?: MemoryScope } = {},
): Promise<PackedMemoryGraph> {
  const query: GraphQuery = { ...options, baseDir, now: now() }
  const thread = new Worker(new URL('./pack-memory-graph-thread.ts', import.meta.url), { workerData: query })
  try {
    const [packed] = await once(thread, 'message', { signal: closing })
    return packed
  } finally {
    await thread.terminate()
  }
}
