/** The tables of a memory file. Files carry no version: every opening brings the file to this form. */
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { errorMessage } from '../../window-bridge/result.ts'
import { switchToWriteAheadLog } from '../database-file.ts'

const BUSY_TIMEOUT_MS = 5_000

/** Links between memories. `idx_edges_weight` is missing here, since old files lack its column when this runs. */
export const EDGES_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS edges (
    source_id TEXT NOT NULL,
    target_title TEXT NOT NULL,
    target_id TEXT,
    created_at INTEGER NOT NULL,
    weight REAL NOT NULL DEFAULT 1.0,
    co_activations INTEGER NOT NULL DEFAULT 0,
    last_co_at INTEGER,
    created_by_phase TEXT NOT NULL DEFAULT 'wikilink',
    PRIMARY KEY (source_id, target_title)
  );
  CREATE INDEX IF NOT EXISTS idx_edges_target ON edges (target_title);
  CREATE INDEX IF NOT EXISTS idx_edges_target_id ON edges (target_id);`

export const MEMORY_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS memories (
    id TEXT PRIMARY KEY,
    key TEXT NOT NULL,
    value TEXT NOT NULL,
    scope TEXT NOT NULL,
    scope_id TEXT NOT NULL,
    created_by TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    tags TEXT,
    expires_at INTEGER,
    UNIQUE (key, scope, scope_id)
  );
  CREATE INDEX IF NOT EXISTS idx_memories_key ON memories (key);
  CREATE INDEX IF NOT EXISTS idx_memories_scope ON memories (scope, scope_id);
  CREATE INDEX IF NOT EXISTS idx_memories_created ON memories (created_at);

  CREATE VIRTUAL TABLE IF NOT EXISTS memories_fts USING fts5 (
    key, value, tags, content = 'memories', content_rowid = 'rowid'
  );
  CREATE TRIGGER IF NOT EXISTS memories_ai AFTER INSERT ON memories BEGIN
    INSERT INTO memories_fts (rowid, key, value, tags) VALUES (new.rowid, new.key, new.value, new.tags);
  END;
  CREATE TRIGGER IF NOT EXISTS memories_ad AFTER DELETE ON memories BEGIN
    INSERT INTO memories_fts (memories_fts, rowid, key, value, tags)
    VALUES ('delete', old.rowid, old.key, old.value, old.tags);
  END;
  CREATE TRIGGER IF NOT EXISTS memories_au AFTER UPDATE OF key, value, tags ON memories BEGIN
    INSERT INTO memories_fts (memories_fts, rowid, key, value, tags)
    VALUES ('delete', old.rowid, old.key, old.value, old.tags);
    INSERT INTO memories_fts (rowid, key, value, tags) VALUES (new.rowid, new.key, new.value, new.tags);
  END;
  ${EDGES_SCHEMA_SQL}`

/** Memories that wait for promotion. */
export const STAGED_MEMORIES_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS staged_memories (
    id TEXT PRIMARY KEY,
    key TEXT NOT NULL,
    value TEXT NOT NULL,
    scope TEXT NOT NULL,
    scope_id TEXT NOT NULL,
    created_by TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    tags TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_staged_scope ON staged_memories (scope, scope_id);
  CREATE INDEX IF NOT EXISTS idx_staged_created ON staged_memories (created_at);`

const LATER_MEMORY_COLUMNS = [
  'embedding BLOB',
  'recall_count INTEGER NOT NULL DEFAULT 0',
  'last_read_at INTEGER',
  'unique_queries_json TEXT',
]
const LATER_EDGE_COLUMNS = [
  'weight REAL NOT NULL DEFAULT 1.0',
  'co_activations INTEGER NOT NULL DEFAULT 0',
  'last_co_at INTEGER',
  "created_by_phase TEXT NOT NULL DEFAULT 'wikilink'",
]

/**
 * Opens a memory file for work that runs beside the service, in a thread or bit by bit. It may only report damage, which the
 * service mends.
 */
export function openMemoryDatabase(path: string): DatabaseSync {
  let db: DatabaseSync | undefined
  try {
    mkdirSync(dirname(path), { recursive: true })
    db = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS })
    db.exec('PRAGMA foreign_keys = ON')
    switchToWriteAheadLog(db)
    createMemoryTables(db)
    return db
  } catch (error) {
    db?.close()
    throw unopened(path, error)
  }
}

export function unopened(path: string, error: unknown): Error {
  return new Error(`The memories in ${path} cannot be opened: ${errorMessage(error)}`, { cause: error })
}

export function createMemoryTables(db: DatabaseSync): void {
  // Without recursive triggers, a row that is replaced would stay in the full-text index.
  db.exec(`PRAGMA recursive_triggers = ON; ${MEMORY_SCHEMA_SQL}`)
  addColumns(db, 'memories', LATER_MEMORY_COLUMNS)
  migrateEdgesSchema(db)
  mendFullTextIndex(db)
}

export function migrateEdgesSchema(db: DatabaseSync): void {
  addColumns(db, 'edges', LATER_EDGE_COLUMNS)
  ignoreFailure(() => db.exec('CREATE INDEX IF NOT EXISTS idx_edges_weight ON edges (weight)'))
}

function addColumns(db: DatabaseSync, table: string, columns: string[]) {
  // Fails where the column is there already.
  for (const column of columns) ignoreFailure(() => db.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`))
}

/** Files of earlier versions may index rows that were replaced long ago, or have no index yet. */
function mendFullTextIndex(db: DatabaseSync) {
  const counts = 'SELECT (SELECT count(*) FROM memories_fts_docsize) = (SELECT count(*) FROM memories) AS inStep'
  if (!db.prepare(counts).get()!.inStep) db.exec("INSERT INTO memories_fts (memories_fts) VALUES ('rebuild')")
}

function ignoreFailure(run: () => void) {
  try {
    run()
  } catch {}
}
