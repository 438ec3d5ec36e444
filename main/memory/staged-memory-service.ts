/** Memories that are not believed yet. They wait beside the others until a promotion takes them over. */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { MemoryEntry, MemoryScope } from '../../window-bridge/memory.ts'
import { joinTags, splitTags } from './memory-rows.ts'
import type { MemoryService } from './memory-service.ts'
import { STAGED_MEMORIES_SCHEMA_SQL } from './schema.ts'
import { scopeInstance } from './scopes.ts'

/**
 * The fields are named after the columns, so a row from `SELECT *` can be used as it comes. Tags
 * are one joined text here.
 */
type StagedRow = { id: string; key: string; value: string; created_by: string; created_at: number; tags: string | null }

/**
 * Keeps no state or connection of its own. Staged rows lie in the same database file as the
 * scope's memories, but in a separate table, so `MemoryService` does not return them for a key.
 */
export class StagedMemoryService {
  readonly #memories: MemoryService

  constructor(memories: MemoryService) {
    this.#memories = memories
  }

  getDb(scope: MemoryScope, scopeId: string): DatabaseSync {
    const db = this.#memories.getDb(scope, scopeId)
    // Run at each access, since the general schema lacks this table; where it exists, the
    // statements change nothing.
    db.exec(STAGED_MEMORIES_SCHEMA_SQL)
    return db
  }

  /** A key may be staged several times; the newest is the one to believe. */
  setStaged(
    scope: MemoryScope,
    scopeId: string,
    key: string,
    value: string,
    { createdBy, tags }: { createdBy: string; tags?: string[] | null },
  ): MemoryEntry {
    // The id is random and the table has no unique key, which is what lets one key be staged
    // repeatedly.
    const row: StagedRow = {
      id: randomUUID(),
      key,
      value,
      created_by: createdBy,
      created_at: this.#memories.now(),
      tags: joinTags(tags),
    }
    // Supplies `:scope` and `:scopeId` below. For `user` and `global` the scope's own name is
    // stored, whatever id was passed.
    const instance = scopeInstance(scope, scopeId)
    this.getDb(scope, scopeId)
      .prepare(
        `INSERT INTO staged_memories (id, key, value, scope, scope_id, created_by, created_at, tags)
         VALUES (:id, :key, :value, :scope, :scopeId, :created_by, :created_at, :tags)`,
      )
      .run({ ...row, ...instance })
    return { ...toEntry(scope, scopeId, row), tags: tags ?? null }
  }

  /** The newest first. */
  listStaged(scope: MemoryScope, scopeId: string): MemoryEntry[] {
    // No filter by scope is needed, since each scope instance has its own file. The rowid settles
    // ties: of two rows staged in the same millisecond, the later insert comes first.
    const rows = this.getDb(scope, scopeId)
      .prepare('SELECT * FROM staged_memories ORDER BY created_at DESC, rowid DESC')
      .all()
    return rows.map((row) => toEntry(scope, scopeId, row as StagedRow))
  }

  deleteStaged(scope: MemoryScope, scopeId: string, id: string): void {
    // An id that is not there deletes nothing and raises no error.
    this.getDb(scope, scopeId).prepare('DELETE FROM staged_memories WHERE id = ?').run(id)
  }
}

/**
 * Staged rows are not updated, do not expire and are not counted when read, so those fields get
 * fixed values and `updatedAt` equals `createdAt`.
 */
function toEntry(scope: MemoryScope, scopeId: string, row: StagedRow): MemoryEntry {
  return {
    id: row.id,
    key: row.key,
    value: row.value,
    ...scopeInstance(scope, scopeId),
    createdBy: row.created_by,
    createdAt: row.created_at,
    updatedAt: row.created_at,
    tags: splitTags(row.tags),
    expiresAt: null,
    recallCount: 0,
    lastReadAt: null,
  }
}
