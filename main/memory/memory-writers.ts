/** Who wrote a memory, where others act on it. */
import type { MemoryEntry } from '../../window-bridge/memory.ts'

/** The user, on the memory page. */
export const PAGE_WRITER = 'graph-edit'
export const DREAM_WRITER = 'memory-dreamer'
/** Saves facts before an agent's model loses sight of them. Nobody links to these. */
export const FLUSH_WRITER = 'pre-compaction-flush'
/** Behind the name of who staged the memory. */
export const PROMOTED = ':promoted'

/** The app writes such a memory anew when it learns more, until the user puts the text right. */
export function isKeptUpToDate({ createdBy }: MemoryEntry): boolean {
  return [DREAM_WRITER, FLUSH_WRITER].includes(createdBy) || createdBy.endsWith(PROMOTED)
}
