/**
 * The chats as the tabs show them, which the pages store while the user chats and read when a chat is opened again. A
 * conversation has the id of its tab. All calls throw what the database throws.
 */
import type { DatabaseSync, StatementSync } from 'node:sqlite'
import type { ChatConversation, ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { commonId, furtherId } from '../../../window-bridge/stored-message-ids.ts'
import { DatabaseFile } from '../../database-file.ts'
import { createChatTables } from './chat-schema.ts'
import { type MessageRow, messageColumns, rowToMessage } from './message-rows.ts'

/** The pages send again what was refused. */
const LOCK_TIMEOUT_MS = 200
const MAX_TITLE_LENGTH = 80
const NEWEST_FIRST = `SELECT id, role, content, tool_calls, metadata, created_at FROM messages
  WHERE conversation_id = ? ORDER BY created_at DESC, rowid DESC`
const CONVERSATION = 'id, title, model, created_at AS createdAt, updated_at AS updatedAt, folder'

type Dependencies = {
  /** The file of the mounted account. */
  locateFile: () => string
  /** Brings back from elsewhere what a damaged file has lost. */
  refill?: () => void
  now: () => number
  log: (message: string) => void
}

export class ChatHistoryDb {
  readonly #file: DatabaseFile
  readonly #now: () => number

  constructor({ locateFile, refill, now, log }: Dependencies) {
    this.#now = now
    this.#file = new DatabaseFile({
      locate: locateFile,
      createTables: createChatTables,
      refill: () => {
        this.#addLostConversations()
        refill?.()
      },
      lockTimeoutMs: LOCK_TIMEOUT_MS,
      log,
    })
  }

  openChatsDb(): DatabaseSync {
    return this.#file.open()
  }

  /** The next call opens the file of whichever account is mounted by then. */
  closeChatsDb(): void {
    this.#file.close()
  }

  // ---- conversations

  /** One that is stored already keeps the time of its creation, and its folder when none is given. */
  saveConversation({ id, title, model, createdAt, updatedAt, folder }: ChatConversation): void {
    this.#file.use((db) =>
      prepareOnce(
        db,
        `INSERT INTO conversations (id, title, model, created_at, updated_at, folder) VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET title = excluded.title, model = excluded.model, updated_at = excluded.updated_at,
           folder = coalesce(excluded.folder, folder)`,
      ).run(id, title ?? null, model ?? null, createdAt, updatedAt, folder ?? null),
    )
  }

  getConversation(id: string): ChatConversation | null {
    return this.#conversations('WHERE id = ?', id)[0] ?? null
  }

  /** Those with messages, the latest first. */
  listConversations(limit = 20): ChatConversation[] {
    const hasMessages = 'EXISTS (SELECT 1 FROM messages WHERE conversation_id = conversations.id)'
    return this.#conversations(`WHERE ${hasMessages} ORDER BY updated_at DESC LIMIT ?`, limit)
  }

  listAllConversations(limit = 500): ChatConversation[] {
    return this.#conversations('ORDER BY updated_at DESC LIMIT ?', limit)
  }

  /**
   * Of those that `listAllConversations` answers, the ones without a prompt or without an answer. What the cloud tells of chats
   * with agents has neither, as these keep their messages elsewhere.
   */
  listIncompleteConversations(): ChatConversation[] {
    const has = (role: string) =>
      `EXISTS (SELECT 1 FROM messages WHERE conversation_id = conversations.id AND role = '${role}')`
    const latest = '(SELECT id FROM conversations ORDER BY updated_at DESC LIMIT ?)'
    return this.#conversations(
      `WHERE id IN ${latest} AND id NOT LIKE 'dm:%' AND NOT (${has('user')} AND ${has('assistant')})
       ORDER BY updated_at DESC`,
      500,
    )
  }

  updateConversationTitle(id: string, title: string): void {
    this.#file.use((db) =>
      db.prepare('UPDATE conversations SET title = ?, updated_at = ? WHERE id = ?').run(title, this.#now(), id),
    )
  }

  deleteConversation(id: string): void {
    this.#file.change((db) => {
      db.prepare('DELETE FROM messages WHERE conversation_id = ?').run(id)
      db.prepare('DELETE FROM conversations WHERE id = ?').run(id)
    })
  }

  // ---- messages

  /** Oldest first. Tool calls that run side by side often share a millisecond, and stay as they were first stored. */
  getMessages(conversationId: string): ChatMessageRecord[] {
    return this.#file.use((db) => {
      const rows = db.prepare(NEWEST_FIRST).all(conversationId)
      return [...newestWordings(conversationId, rows as MessageRow[])].reverse()
    })
  }

  /** The newest `count`, and what leads up to them from the prompt before. */
  getLatestMessages(conversationId: string, count: number): ChatMessageRecord[] {
    return this.#file.use((db) => {
      const rows = db.prepare(NEWEST_FIRST).iterate(conversationId)
      const latest: ChatMessageRecord[] = []
      for (const message of newestWordings(conversationId, rows as Iterable<MessageRow>)) {
        latest.push(message)
        if (latest.length > count && message.role === 'user') break
      }
      return latest.reverse()
    })
  }

  /** Creates the conversation when there is none. What is stored already and has not changed costs no writing. */
  saveMessage(conversationId: string, message: ChatMessageRecord): void {
    const { role, content, timestamp } = message
    this.#file.change((db) => {
      prepareOnce(
        db,
        'INSERT INTO conversations (id, created_at, updated_at) VALUES (?, ?, ?) ON CONFLICT (id) DO NOTHING',
      ).run(conversationId, timestamp, timestamp)
      const id = chooseMessageId(db, conversationId, message)
      const { changes } = prepareOnce(
        db,
        `INSERT INTO messages (id, conversation_id, role, content, tool_calls, tool_call_id, metadata, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET content = excluded.content, tool_calls = excluded.tool_calls,
           tool_call_id = excluded.tool_call_id, metadata = excluded.metadata
         WHERE (content, tool_calls, tool_call_id, metadata)
           IS NOT (excluded.content, excluded.tool_calls, excluded.tool_call_id, excluded.metadata)`,
      ).run(id, conversationId, role, content ?? '', ...messageColumns(message), timestamp)
      if (changes === 0) return
      prepareOnce(db, 'UPDATE conversations SET updated_at = ? WHERE id = ?').run(this.#now(), conversationId)
    })
  }

  /** Stores all of it or nothing. The conversation keeps the times that it is given. */
  saveMessages(conversation: ChatConversation, messages: ChatMessageRecord[]): void {
    this.#file.change(() => {
      this.saveConversation(conversation)
      for (const message of messages) this.saveMessage(conversation.id, message)
      this.saveConversation(conversation)
    })
  }

  countChatMessages(): number {
    return this.#file.use((db) => db.prepare('SELECT count(*) AS count FROM messages').get()!['count'] as number)
  }

  // ---- of the file itself

  /** Whether it was once filled with the conversations that stood elsewhere. */
  get isBackfillDone(): boolean {
    return this.openChatsDb().prepare('PRAGMA user_version').get()!['user_version'] !== 0
  }

  noteBackfillDone(): void {
    this.openChatsDb().exec('PRAGMA user_version = 1')
  }

  #conversations(condition: string, value: string | number): ChatConversation[] {
    const rows = this.#file.use((db) => db.prepare(`SELECT ${CONVERSATION} FROM conversations ${condition}`).all(value))
    return rows.map(({ folder, ...row }) => ({ ...row, ...(folder !== null && { folder }) }) as ChatConversation)
  }

  /** Messages without their conversation would never be shown again. */
  #addLostConversations(): void {
    const firstPrompt = `SELECT substr(content, 1, ${MAX_TITLE_LENGTH}) FROM messages AS prompts
      WHERE role = 'user' AND prompts.conversation_id = messages.conversation_id ORDER BY created_at LIMIT 1`
    this.openChatsDb().exec(`
      INSERT INTO conversations (id, title, created_at, updated_at)
      SELECT conversation_id, (${firstPrompt}), min(created_at), max(created_at) FROM messages
      WHERE conversation_id NOT IN (SELECT id FROM conversations) GROUP BY conversation_id`)
  }
}

/** Of newer rows first. Nobody needs the earlier wordings of an edited message, and each has all of its pictures. */
function* newestWordings(conversationId: string, rows: Iterable<MessageRow>): Generator<ChatMessageRecord> {
  const edited = new Set<string>()
  for (const row of rows) {
    const id = commonId(conversationId, row.id)
    if (edited.has(id)) continue
    const message = rowToMessage(row)
    if (message.branches) edited.add(id)
    if (!message.isWithdrawn) yield message
  }
}

/** Pages may give two messages the same id. The one that comes later is stored under a longer id, beside the other. */
function chooseMessageId(db: DatabaseSync, conversationId: string, { id, role, timestamp }: ChatMessageRecord): string {
  const stored = prepareOnce(db, 'SELECT conversation_id, role, created_at FROM messages WHERE id = ?').get(id)
  const isSame =
    stored?.['conversation_id'] === conversationId && stored['role'] === role && stored['created_at'] === timestamp
  return !stored || isSame ? id : furtherId(conversationId, { id, role, timestamp })
}

const prepared = new WeakMap<DatabaseSync, Map<string, StatementSync>>()

/** For what is done with thousands of messages in a row: to prepare it takes longer than to do it. */
function prepareOnce(db: DatabaseSync, sql: string): StatementSync {
  const statements = prepared.get(db) ?? new Map<string, StatementSync>()
  prepared.set(db, statements)
  const statement = statements.get(sql) ?? db.prepare(sql)
  statements.set(sql, statement)
  return statement
}
