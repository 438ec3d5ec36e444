/*
 * Creates the tables and indexes of a chat database and gives an older file the column it lacks;
 * running it again on the same file changes nothing.
 */
import type { DatabaseSync } from 'node:sqlite'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS conversations (
    id TEXT PRIMARY KEY,
    title TEXT,
    model TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    folder TEXT
  );
  CREATE TABLE IF NOT EXISTS messages (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations(id) ON DELETE CASCADE,
    role TEXT NOT NULL,
    content TEXT,
    tool_calls TEXT,
    tool_call_id TEXT,
    metadata TEXT,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_messages_conversation ON messages(conversation_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_conversations_updated ON conversations(updated_at DESC);`

export function createChatTables(db: DatabaseSync): void {
  db.exec(SCHEMA)
  const columns = db.prepare("SELECT name FROM pragma_table_info('conversations')").all()
  // CREATE TABLE IF NOT EXISTS leaves an existing table as it is, so the column has to be added
  // here; rows already there get NULL.
  if (!columns.some(({ name }) => name === 'folder')) db.exec('ALTER TABLE conversations ADD COLUMN folder TEXT') // it came later
}
