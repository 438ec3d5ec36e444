/** Who wrote a memory, where others act on it. */
import type { MemoryEntry } from '../../window-bridge/memory.ts'

/** The user, on the memory page. */
export const PAGE_WRITER = 'graph-edit'
export const DREAM_WRITER = 'memory-dreamer'
/** Behind the name of who staged the memory. */
export const PROMOTED = ':promoted'

/** The app writes such a memory anew when it learns more, until the user puts the text right. */
export function isKeptUpToDate({ createdBy }: MemoryEntry): boolean {
  return createdBy === DREAM_WRITER || createdBy.endsWith(PROMOTED)
}
