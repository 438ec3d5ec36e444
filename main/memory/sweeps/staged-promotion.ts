/** Takes over the staged memories that others speak of. Those that nobody mentions go on waiting. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MemoryEntry, MemoryScope } from '../../../window-bridge/memory.ts'
import { inTransaction } from '../../in-transaction.ts'
import type { MemoryService } from '../memory-service.ts'
import { FLUSH_WRITER, PAGE_WRITER, PROMOTED } from '../memory-writers.ts'
import type { StagedMemoryService } from '../staged-memory-service.ts'

type Rejection = 'low-quality-title' | 'no-incoming' | 'short-and-undersourced' | 'written-by-user'
export type PromotionOutcome = { promoted: string[]; rejected: { key: string; reason: Rejection }[] }

type Promotion = {
  memory: MemoryService
  staged: StagedMemoryService
  scope: MemoryScope
  scopeId: string
  /** So many links are enough for any text. */
  minIncoming?: number
  /** A text of this length needs only one. */
  minBodyChars?: number
}

export async function promoteStagedMemories(options: Promotion): Promise<PromotionOutcome> {
  const { memory, staged, scope, scopeId } = options
  const waiting = staged.listStaged(scope, scopeId)
  const incoming = countIncomingLinks(waiting)
  const outcome: PromotionOutcome = { promoted: [], rejected: [] }
  for (const [key, versions] of Map.groupBy(waiting, (entry) => entry.key)) {
    const newest = versions[0]! // the older ones are outdated
    const isOfUser = () => memory.get(scope, scopeId, key)?.createdBy === PAGE_WRITER
    const reason = findRejection(newest, incoming.get(key) ?? 0, options) ?? (isOfUser() && 'written-by-user')
    if (reason) {
      outcome.rejected.push({ key, reason })
      continue
    }
    inTransaction(memory.getDb(scope, scopeId), () => {
      memory.set(scope, scopeId, key, newest.value, {
        createdBy: newest.createdBy + PROMOTED,
        tags: [...(newest.tags ?? []).filter((tag) => tag !== 'staged'), 'promoted'],
        keepLearnedLinks: true,
      })
      for (const { id } of versions) staged.deleteStaged(scope, scopeId, id)
    })
    outcome.promoted.push(key)
    await nextTurn()
    if (memory.closed) break
  }
  return outcome
}

function countIncomingLinks(waiting: MemoryEntry[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { value } of waiting) {
    for (const target of extractWikilinks(value)) counts.set(target, (counts.get(target) ?? 0) + 1)
  }
  return counts
}

/** As they stand, also in code, and as often as they stand there. */
function extractWikilinks(text: string): string[] {
  return Array.from(text.matchAll(/\[\[([^[\]|]+)(?:\|[^[\]]*)?\]\]/g), ([, target = '']) => target.trim())
}

function findRejection(
  { key, value, createdBy }: MemoryEntry,
  links: number,
  { minIncoming = 2, minBodyChars = 40 }: Promotion,
): Rejection | undefined {
  const incoming = createdBy === FLUSH_WRITER ? links + 1 : links
  if (!isTitleLikeKey(key)) return 'low-quality-title'
  if (incoming === 0) return 'no-incoming'
  return incoming >= minIncoming || value.length >= minBodyChars ? undefined : 'short-and-undersourced'
}

/** False for keys made of numbers or of the hexadecimal digits of an id. */
export function isTitleLikeKey(key: string): boolean {
  return key.length >= 3 && /[a-z]/i.test(key) && !/^[0-9a-f]{4,}[-_][0-9a-f]{4,}(?:[-_]|$)/i.test(key)
}
