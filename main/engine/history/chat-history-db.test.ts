/*
 * Drives `ChatHistoryDb` against real SQLite files and compares what it reads back with what was
 * saved. Each test begins without a database in a folder of its own, as the hooks replace the
 * shared `folder`, `path` and `db`. Closing the database in the middle of a test stands for a
 * restart, since the next call opens the file again. Some tests put another file in its place
 * between the two.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, test } from 'node:test'
import type { ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { ChatHistoryDb } from './chat-history-db.ts'

/**
 * Later than the timestamps of the messages here, so a time of 9000 in a conversation can only
 * come from the clock of the database.
 */
const NOW = 9_000
let folder: string
let path: string
let db: ChatHistoryDb
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-chats-'))
  // The folder `account` does not exist yet. The first call that opens the database has to make
  // it.
  path = join(folder, 'account', 'tarvio-chats.db')
  db = new ChatHistoryDb({ locateFile: () => path, now: () => NOW, log: () => {} })
})
// The database is closed first because some systems refuse to remove a file that is still open.
afterEach(() => {
  db.closeChatsDb()
  rmSync(folder, { recursive: true })
})

/**
 * Messages share the timestamp 1000 unless a test gives another, so their order then rests on the
 * order of storing alone.
 */
const message = (id: string, fields: Partial<ChatMessageRecord> = {}): ChatMessageRecord => ({
  ...{ id, role: 'user', content: `text of ${id}`, timestamp: 1_000 },
  ...fields,
})

/**
 * Between them these records fill the optional fields that have to survive storing. Their
 * timestamps rise, because the comparison below expects them in this order, oldest first.
 */
const kept: ChatMessageRecord[] = [
  message('plain', { content: 'half a \u{1F600} and a \0 byte' }),
  message('sent', { attachments: [{ name: 'a.png' }], connectedWindows: [{ name: 'Mail' }], timestamp: 1_001 }),
  message('edited', { branches: [['first'], ['second']], activeBranch: 0, timestamp: 1_002 }),
  message('announcing', {
    role: 'assistant',
    toolName: 'read_file',
    isUnfinished: true,
    isPlan: true,
    timestamp: 1_003,
  }),
  message('tool', {
    role: 'tool',
    toolName: 'read_file',
    toolInput: { path: 'a' },
    toolStatus: 'running',
    timestamp: 1_004,
  }),
]
test('a chat comes back as it was saved, also after a restart', () => {
  // The second save gives no folder, and `/work` has to outlast it.
  for (const folder of [{ folder: '/work' }, {}]) {
    db.saveConversation({ id: 'chat', title: 'Files', model: null, createdAt: 1, updatedAt: 2, ...folder })
  }
  for (const record of kept) db.saveMessage('chat', record)
  // An empty list of attachments is not kept: the message comes back without the field.
  db.saveMessage('chat', message('unadorned', { attachments: [], timestamp: 1_005 }))
  // Both saves have the same id, role and time, so the second updates the first. Once withdrawn,
  // the message is stored but no longer read.
  for (const isWithdrawn of [false, true]) db.saveMessage('chat', message('error', { role: 'system', isWithdrawn }))
  db.closeChatsDb()
  assert.deepEqual(db.getMessages('chat'), [...kept, message('unadorned', { timestamp: 1_005 })])
  // The time of the last change is 9000 and not the 2 that was given, because each message that
  // was written set it from the clock.
  assert.deepEqual(db.getConversation('chat'), {
    id: 'chat',
    title: 'Files',
    model: null,
    createdAt: 1,
    updatedAt: NOW,
    folder: '/work',
  })
})

test('tool cards of the same millisecond keep their places while they change', () => {
  const card = (id: string, content: string) => message(id, { role: 'tool', toolName: 'search', content })
  for (const id of ['a', 'b', 'c']) db.saveMessage('chat', card(id, ''))
  // Updated in another order than stored. A row keeps its rowid when it is updated, and the rowid
  // decides between equal times, so `a` still comes first.
  for (const id of ['b', 'a']) db.saveMessage('chat', card(id, 'found'))
  assert.deepEqual(
    db.getMessages('chat').map(({ id, content }) => id + content),
    ['afound', 'bfound', 'c'],
  )
})

test('the latest messages come with the prompt that leads up to them', () => {
  const roles = ['user', 'assistant', 'user', 'assistant', 'tool', 'assistant', 'user', 'system', 'assistant'] as const
  for (const [index, role] of roles.entries()) {
    // Message 7 is the only withdrawn one. It neither appears nor counts towards the number asked
    // for.
    db.saveMessage('chat', message(`${index}`, { role, isWithdrawn: role === 'system' }))
  }
  const latest = (count: number) =>
    db
      .getLatestMessages('chat', count)
      .map(({ id }) => id)
      .join('')
  // For 1, reading goes back over 8 to 6, which is a prompt and already exceeds the count. For 2,
  // the prompt 6 is only the second message, so reading goes on to the next prompt, 2. For 7, it
  // ends at 0, the eighth.
  assert.deepEqual([latest(1), latest(2), latest(7), latest(100)], ['68', '234568', '01234568', '01234568'])
})

test('saving what has not changed writes nothing', () => {
  for (const record of kept) db.saveMessage('chat', record)
  // SQLite counts here the rows changed since the connection was opened, so an update that writes
  // the same values would show as well.
  const before = db.openChatsDb().prepare('SELECT total_changes() AS count').get()
  for (const record of kept) db.saveMessage('chat', record)
  assert.deepEqual(db.openChatsDb().prepare('SELECT total_changes() AS count').get(), before)
})

test('messages of the same id displace each other neither across chats nor within one', () => {
  db.saveMessage('one', message('1'))
  db.saveMessage('two', message('1', { content: 'other chat' }))
  db.saveMessage('one', message('1', { content: 'edited', timestamp: 2_000 }))
  // Saves everything again under the ids that were read. A message with a longer id has to be
  // recognised as stored, or each opening of a chat would add copies.
  for (const { id } of db.listConversations()) for (const record of db.getMessages(id)) db.saveMessage(id, record)
  assert.deepEqual(
    db.getMessages('one').map(({ id, content }) => [id, content]),
    [
      ['1', 'text of 1'],
      ['one:1:user:2000', 'edited'],
    ],
  )
  assert.deepEqual(
    db.getMessages('two').map(({ content }) => content),
    ['other chat'],
  )
})

test('an edited message comes back in its latest wording alone, also after a page had opened the chat again', () => {
  // Having `branches` is what marks a message as edited, whatever is in them. Only then are the
  // earlier rows of the same id passed over.
  const wording = (id: string, timestamp: number) =>
    message(id, { timestamp, branches: [{}], content: `at ${timestamp}` })
  db.saveMessage('chat', message('1'))
  db.saveMessage('chat', wording('1', 2_000))
  // The page has read the message under its longer id and edits it once more. Both ids lead back
  // to `1`, so the three rows count as one message.
  db.saveMessage('chat', wording('chat:1:user:2000', 3_000))
  const read = [db.getMessages('chat'), db.getLatestMessages('chat', 1)]
  assert.deepEqual(
    read.map((messages) => messages.map(({ content }) => content)),
    [['at 3000'], ['at 3000']],
  )
})

test('the latest chats with messages are listed, and one that is deleted is gone with its messages', () => {
  // Five more than the 20 that are listed by default. The given times have to survive the saving
  // of the messages, or all chats would share 9000 and have no order.
  for (let index = 0; index < 25; index++) {
    db.saveMessages({ id: `chat ${index}`, title: null, model: null, createdAt: 0, updatedAt: index }, [
      message(`${index}`),
    ])
  }
  // The latest of all, but without messages: it is missing from the first list and leads the
  // second.
  db.saveConversation({ id: 'empty', title: null, model: null, createdAt: 0, updatedAt: 100 })
  assert.deepEqual(
    db
      .listConversations()
      .map(({ id }) => id)
      .slice(0, 2),
    ['chat 24', 'chat 23'],
  )
  assert.equal(db.listConversations().length, 20)
  assert.equal(db.listAllConversations(1)[0]!.id, 'empty')
  db.deleteConversation('chat 24')
  assert.deepEqual([db.getConversation('chat 24'), db.countChatMessages()], [null, 24])
})

test('a database of an earlier version opens, with rows that cannot be read in full', () => {
  db.closeChatsDb()
  db.saveMessage('new', message('x')) // makes the folder
  db.closeChatsDb()
  rmSync(path)
  const old = new DatabaseSync(path)
  // These tables have no `folder`, and the row has no content, tool calls that break off and a
  // list as metadata. The message is still expected, with empty text and without the fields that
  // cannot be read.
  old.exec(`
    CREATE TABLE conversations (id TEXT PRIMARY KEY, title TEXT, model TEXT, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
    CREATE TABLE messages (id TEXT PRIMARY KEY, conversation_id TEXT NOT NULL, role TEXT NOT NULL, content TEXT,
      tool_calls TEXT, tool_call_id TEXT, metadata TEXT, created_at INTEGER NOT NULL);
    INSERT INTO conversations VALUES ('old', 'Old', NULL, 1, 2);
    INSERT INTO messages VALUES ('1', 'old', 'tool', NULL, '{"toolName":', 'read', '[]', 1);`)
  old.close()
  assert.deepEqual(db.getMessages('old'), [{ id: '1', role: 'tool', content: '', timestamp: 1 }])
})

test('a damaged file is put aside, and chats are stored again', () => {
  db.saveMessage('lost', message('1'))
  db.closeChatsDb()
  // Long enough to be read as a file with content, but without the header of SQLite, so opening or
  // first using it fails.
  writeFileSync(path, 'no database '.repeat(1_000))
  db.saveMessage('chat', message('1'))
  assert.deepEqual(
    db.listConversations().map(({ id }) => id),
    ['chat'],
  )
  // The damaged file is renamed within its folder, not deleted.
  assert.ok(readdirSync(join(folder, 'account')).some((name) => name.startsWith('tarvio-chats.db.damaged-')))
})
