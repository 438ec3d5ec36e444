import type { DatabaseSync } from 'node:sqlite'
import type { MemoryEntry, MemoryScope } from '../../window-bridge/memory.ts'
import { inTransaction } from '../in-transaction.ts'
import { STAGED_MEMORIES_SCHEMA_SQL } from './schema.ts'

/** The columns of `memories` that make up an entry. The embedding, which is larger than most values, is none of them. */
export const ENTRY_COLUMNS = `memories.id, memories.key, memories.value, memories.scope, memories.scope_id,
  memories.created_by, memories.created_at, memories.updated_at, memories.tags, memories.expires_at,
  memories.recall_count, memories.last_read_at`

export type MemoryRow = {
  id: string
  key: string
  value: string
  scope: string
  scope_id: string
  created_by: string
  created_at: number
  updated_at: number
  tags: string | null
  expires_at: number | null
  recall_count: number | null
  last_read_at: number | null
}

export function rowToEntry(row: MemoryRow): MemoryEntry {
  return {
    id: row.id,
    key: row.key,
    value: row.value,
    scope: row.scope as MemoryScope,
    scopeId: row.scope_id,
    createdBy: row.created_by,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    tags: splitTags(row.tags),
    expiresAt: row.expires_at,
    recallCount: row.recall_count ?? 0,
    lastReadAt: row.last_read_at,
  }
}

export function insertEntry(db: DatabaseSync, entry: MemoryEntry): void {
  db.prepare(
    `INSERT INTO memories (id, key, value, scope, scope_id, created_by, created_at, updated_at, tags, expires_at,
       recall_count, last_read_at)
     VALUES (:id, :key, :value, :scope, :scopeId, :createdBy, :createdAt, :updatedAt, :tags, :expiresAt,
       :recallCount, :lastReadAt)`,
  ).run({ ...entry, tags: joinTags(entry.tags) })
}

export function splitTags(tags: string | null): string[] | null {
  return tags ? tags.split(',') : null
}

/** Null stands for no tags. */
export function joinTags(tags: readonly string[] | null | undefined): string | null {
  return tags?.length ? tags.join(',') : null
}

/** For a condition that no memory meets whose key begins so. The index of the keys tells which, without a look at their rows. */
export function exceptKeys(beginnings: readonly string[], rowid = 'rowid'): { condition: string; values: string[] } {
  const ranges = beginnings.map(() => 'SELECT rowid FROM memories WHERE key >= ? AND key < ?')
  return {
    condition: ranges.length > 0 ? `${rowid} NOT IN (${ranges.join(' UNION ALL ')})` : 'TRUE',
    values: beginnings.flatMap((beginning) => [beginning, `${beginning}\u{10FFFF}`]),
  }
}

/** All that the file at `path` holds, apart from memories whose key is there already. */
export function copyMemories(path: string, db: DatabaseSync): void {
  db.exec(STAGED_MEMORIES_SCHEMA_SQL)
  db.prepare('ATTACH ? AS given').run(path)
  try {
    inTransaction(db, () => {
      for (const table of ['memories', 'edges', 'staged_memories']) {
        const columns = db.prepare('SELECT name FROM pragma_table_info(?)').all(table)
        const names = columns.map(({ name }) => name).join(', ')
        db.exec(`INSERT OR IGNORE INTO main.${table} (${names}) SELECT ${names} FROM given.${table} ORDER BY rowid`)
      }
    })
  } finally {
    db.exec('DETACH given')
  }
}
