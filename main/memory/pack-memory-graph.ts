import type { MemoryScope, PackedMemoryGraph } from '../../window-bridge/memory.ts'
import type { GraphQuery } from './memory-graph.ts'
import type { MemoryService } from './memory-service.ts'

/** The graph of all memories for a page, made in a thread of its own: for 100,000 memories it takes a second. */
export function packMemoryGraph(
  memories: MemoryService,
  { scope }: { scope?: MemoryScope } = {},
): Promise<PackedMemoryGraph> {
  const query: GraphQuery = { ...(scope && { scope }), baseDir: memories.baseDir, now: memories.now() }
  return memories.askThread(new URL('./pack-memory-graph-thread.ts', import.meta.url), query)
}
