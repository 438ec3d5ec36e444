/** Links grow stronger when memories are recalled together, and weaker with time. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MemoryScope } from '../../window-bridge/memory.ts'
import { inTransaction } from '../in-transaction.ts'
import type { MemoryService } from './memory-service.ts'
import { openMemoryDatabase } from './schema.ts'

const STEP = 0.1
const FIRST_WEIGHT = 0.3
const GREATEST_WEIGHT = 5
const MIN_WEIGHT = 0.02
const EDGES_AT_ONCE = 1_000

type MemoryFile = { service: MemoryService; scope: MemoryScope; scopeId: string }

/** Strengthens the links between all these memories of one file. `modulation` says how much the occasion counts. */
export function reinforceCoActivation({
  service,
  scope,
  scopeId,
  keys,
  modulation = 1,
}: MemoryFile & { keys: string[]; modulation?: number }): void {
  const distinct = [...new Set(keys)]
  if (distinct.length < 2 || modulation === 0) return
  const db = service.getDb(scope, scopeId)
  inTransaction(db, () => {
    const now = service.now()
    const strengthen = db.prepare(
      `UPDATE edges SET weight = min(${GREATEST_WEIGHT}, weight + ?), co_activations = co_activations + 1, last_co_at = ?
       WHERE source_id = ? AND (target_title = ? OR target_id = ?)`, // a link by title has another key for its target
    )
    const insert = db.prepare(
      `INSERT INTO edges
         (source_id, target_title, target_id, created_at, weight, co_activations, last_co_at, created_by_phase)
       VALUES (?, ?, ?, ?, ?, 1, ?, 'co-activation')`,
    )
    const reinforce = (source: string, target: string) => {
      const { changes } = strengthen.run(STEP * modulation, now, source, target, target)
      if (changes === 0) insert.run(source, target, target, now, FIRST_WEIGHT * modulation, now)
    }
    for (const [index, first] of distinct.entries()) {
      for (const second of distinct.slice(index + 1)) {
        reinforce(first, second)
        reinforce(second, first)
      }
    }
  })
}

/**
 * One step of forgetting. Links that came from use alone vanish in the end; those that somebody wrote stay. There may be
 * hundreds of thousands, so the rest of the app gets its turn in between. Each agent has a file, and the service would keep
 * all of them open, so this one is opened here.
 */
export async function decayEdges({
  service,
  scope,
  scopeId,
  factor,
  floor = MIN_WEIGHT,
}: MemoryFile & { factor: number; floor?: number }): Promise<void> {
  const db = openMemoryDatabase(service.resolvePath(scope, scopeId))
  try {
    const findEnd = db.prepare(
      'SELECT max(row) AS "end" FROM (SELECT rowid AS row FROM edges WHERE rowid > ? ORDER BY rowid LIMIT ?)',
    )
    const forget = db.prepare(
      `DELETE FROM edges WHERE rowid > ? AND rowid <= ?
       AND created_by_phase IN ('co-activation', 'cross-ref') AND weight * ? < ?`,
    )
    const weaken = db.prepare(
      `UPDATE edges SET weight = iif(created_by_phase = 'wikilink', max(weight * ?3, ?4), weight * ?3)
       WHERE rowid > ?1 AND rowid <= ?2`,
    )
    let start = -1
    while (!service.closed) {
      const end = findEnd.get(start, EDGES_AT_ONCE)!.end as number | null
      if (end === null) return
      inTransaction(db, () => {
        forget.run(start, end, factor, floor)
        weaken.run(start, end, factor, floor)
      })
      start = end
      await nextTurn()
    }
  } finally {
    db.close()
  }
}
