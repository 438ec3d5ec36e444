import type { MemoryScope, PackedMemoryGraph } from '../../window-bridge/memory.ts'
import { threadAnswer } from '../thread-answer.ts'
import type { GraphQuery } from './memory-graph.ts'
import type { MemoryService } from './memory-service.ts'

/** The graph of all memories for a page, made in a thread of its own: for 100,000 memories it takes a second. */
export function packMemoryGraph(
  { baseDir, now, closing }: MemoryService,
  options: { scope?: MemoryScope } = {},
): Promise<PackedMemoryGraph> {
  const query: GraphQuery = { ...options, baseDir, now: now() }
  return threadAnswer(new URL('./pack-memory-graph-thread.ts', import.meta.url), { workerData: query }, closing)
}
