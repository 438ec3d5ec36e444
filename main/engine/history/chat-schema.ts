import { existsSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { errorMessage } from '../../../window-bridge/result.ts'

const LONGEST_WAIT_FOR_OTHER_WRITERS_MS = 5_000

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS conversations (
    id TEXT PRIMARY KEY,
    title TEXT,
    model TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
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

/** A file that is no longer a database is kept beside a new one: with it in the way, no chat could ever be stored again. */
export function openChatDatabase(path: string, log: (message: string) => void): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true })
  try {
    return open(path)
  } catch (error) {
    if (!isDamaged(error)) throw error
    const copy = `${path}.damaged-${Math.round(statSync(path).mtimeMs)}`
    log(`[chat-store] starting anew, the damaged file stays as ${copy}: ${errorMessage(error)}`)
    for (const ending of ['', '-wal', '-shm']) {
      if (existsSync(path + ending)) renameSync(path + ending, copy + ending)
    }
    return open(path)
  }
}

function open(path: string): DatabaseSync {
  const db = new DatabaseSync(path, { timeout: LONGEST_WAIT_FOR_OTHER_WRITERS_MS })
  try {
    // Chats are saved while they stream, so a save does not wait for the disk. After a power cut the latest may be missing.
    db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
    db.exec(SCHEMA)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

function isDamaged(error: unknown): boolean {
  const { errcode = 0 } = error as { errcode?: number }
  const [SQLITE_CORRUPT, SQLITE_NOTADB] = [11, 26]
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff)
}
