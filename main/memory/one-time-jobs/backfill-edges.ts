/** Files of earlier versions hold memories whose links were never stored. */
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { inTransaction } from '../../in-transaction.ts'
import { indexEdges, resolveDanglingEdges } from '../edges.ts'
import type { MemoryService } from '../memory-service.ts'
import { openMemoryDatabase } from '../schema.ts'
import { listScopeDatabases } from '../scopes.ts'
import { isDone, markDone } from './marker-file.ts'

/** So many hold up the rest of the app, and others who write to the file, for a few milliseconds only. */
const MEMORIES_AT_ONCE = 500

/**
 * Works through the databases one after another and sets the marker only after the last. A
 * database that throws is logged and passed over, and the marker is still set.
 */
export async function backfillMemoryEdges(service: MemoryService): Promise<void> {
  const marker = join(service.baseDir, '.edges-backfilled')
  if (isDone(marker)) return
  const startedAt = performance.now()
  const files = listScopeDatabases(service.baseDir)
  let rows = 0
  let edges = 0
  for (const { scope, scopeId } of files) {
    try {
      const db = openMemoryDatabase(service.resolvePath(scope, scopeId))
      try {
        rows += await indexAll(db, service)
        // Counts the whole table, so edges that were there before are included.
        edges += db.prepare('SELECT count(*) AS count FROM edges').get()!.count as number
      } finally {
        db.close()
      }
    } catch (error) {
      service.log(`[EDGES-BACKFILL] ${scope}:${scopeId} skipped: ${errorMessage(error)}`)
    }
    // Leaves without the marker, so the next call goes through all files again.
    if (service.closed) return
  }
  markDone(marker)
  if (files.length === 0) return
  const ms = Math.round(performance.now() - startedAt)
  service.log(`[EDGES-BACKFILL] ${files.length} DBs, ${rows} rows, ${edges} edges, ${ms}ms`)
}

async function indexAll(db: DatabaseSync, service: MemoryService): Promise<number> {
  const read = db.prepare('SELECT rowid AS row, key, value FROM memories WHERE rowid > ? ORDER BY rowid LIMIT ?')
  let count = 0
  // The pause comes before `closed` is looked at again, so closing during it stops the next batch
  // from being read.
  for (let last = -1; !service.closed; await nextTurn()) {
    const memories = read.all(last, MEMORIES_AT_ONCE) as { row: number; key: string; value: string }[]
    if (memories.length === 0) break
    inTransaction(db, () => {
      for (const { key, value } of memories) indexEdges(db, key, value, { keepLearned: true, now: service.now() })
    })
    count += memories.length
    // Rowids may have gaps, so the next batch starts after the last one read. With rowids 1 to
    // 1200, `last` goes from -1 to 500, 1000 and 1200, and the fourth read is empty and ends the
    // loop.
    last = memories.at(-1)!.row
  }
  // Runs once per database, after the batches, even when closing has cut them short.
  resolveDanglingEdges(db)
  return count
}
