/**
 * The embeddings of one memory file, kept in memory from the first search by meaning on: reading them from the file takes
 * many times as long as comparing them. Triggers of this connection note which rows change, so that only those are read
 * again; after a change by another process all are.
 */
import type { DatabaseSync } from 'node:sqlite'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type Match, VectorTable } from './vector-table.ts'
import { decodeVector } from './vectors.ts'

/** So many at a time hold up the rest of the app for a few milliseconds only. */
const ROWS_READ_AT_ONCE = 500

const NOTE_CHANGES = `
  CREATE TEMP TABLE IF NOT EXISTS changed_memories (row INTEGER PRIMARY KEY);
  CREATE TEMP TRIGGER IF NOT EXISTS note_insert AFTER INSERT ON main.memories BEGIN
    INSERT OR IGNORE INTO changed_memories VALUES (new.rowid);
  END;
  CREATE TEMP TRIGGER IF NOT EXISTS note_update AFTER UPDATE OF embedding ON main.memories BEGIN
    INSERT OR IGNORE INTO changed_memories VALUES (new.rowid);
  END;
  CREATE TEMP TRIGGER IF NOT EXISTS note_delete AFTER DELETE ON main.memories BEGIN
    INSERT OR IGNORE INTO changed_memories VALUES (old.rowid);
  END;`

export class StoredVectors {
  readonly #db: DatabaseSync
  /** By the length of their vectors: a newer model may make longer ones. */
  readonly #tables = new Map<number, VectorTable>()
  #refreshing: Promise<void> | undefined
  #versionRead: unknown

  constructor(db: DatabaseSync) {
    this.#db = db
  }

  /** Brings the vectors in step with the file. */
  refresh(): Promise<void> {
    this.#refreshing ??= this.#readChanges().finally(() => {
      this.#refreshing = undefined
    })
    return this.#refreshing
  }

  /** The rows most like the vector, the best first. */
  nearest(vector: Float32Array, leastSimilarity: number, count: number): Match[] {
    const matches = [...this.#tables.values()].flatMap((table) => table.nearest(vector, leastSimilarity, count))
    return matches.sort(bestFirst).slice(0, count)
  }

  /** 0 for a row without a vector. */
  similarity(row: number, vector: Float32Array): number {
    for (const table of this.#tables.values()) if (table.has(row)) return table.similarity(row, vector)
    return 0
  }

  async #readChanges() {
    if (this.#versionRead === undefined) this.#db.exec(NOTE_CHANGES)
    const version = this.#db.prepare('PRAGMA data_version').get()!.data_version
    if (version !== this.#versionRead) {
      await this.#readAll()
      this.#versionRead = version
    }
    const changed = this.#db.prepare('DELETE FROM changed_memories RETURNING row').all() as { row: number }[]
    const read = this.#db.prepare('SELECT embedding FROM memories WHERE rowid = ?')
    for (const { row } of changed) this.#put(row, read.get(row)?.embedding)
  }

  /** Meanwhile the vectors of before stay, since another search may be comparing them. */
  async #readAll() {
    const found = new Set<number>()
    const read = this.#db.prepare(
      'SELECT rowid AS row, embedding FROM memories WHERE rowid > ? AND embedding IS NOT NULL ORDER BY rowid LIMIT ?',
    )
    for (let last = -1, isDone = false; !isDone; await nextTurn()) {
      const rows = read.all(last, ROWS_READ_AT_ONCE) as { row: number; embedding: unknown }[]
      for (const { row, embedding } of rows) {
        this.#put(row, embedding)
        found.add(row)
      }
      isDone = rows.length < ROWS_READ_AT_ONCE
      last = rows.at(-1)?.row ?? last
    }
    for (const table of this.#tables.values()) table.keepOnly(found)
  }

  #put(row: number, embedding: unknown) {
    for (const table of this.#tables.values()) table.remove(row)
    const vector = decodeVector(embedding)
    if (!vector) return
    const table = this.#tables.get(vector.length) ?? new VectorTable(vector.length)
    this.#tables.set(vector.length, table)
    table.add(row, vector)
  }
}

function bestFirst(a: Match, b: Match): number {
  return b.similarity - a.similarity || a.row - b.row
}
