/*
 * Times how the two stores of conversations bear a long history: the engine's session files and
 * the chat database. For each, writing one more message to a long conversation is set against
 * doing so in a short one, and opening the long one against the bare read of what is stored. The
 * writes come before the reads, so what is opened includes the messages that the timed writes
 * added.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ChatHistoryDb } from '../main/engine/history/chat-history-db.ts'
import { ChatSessionFileStore } from '../main/engine/history/chat-session-file-store.ts'
import type { MainChatMessage } from '../main/engine/main-chat-session.ts'
import type { ChatMessageRecord } from '../window-bridge/chat.ts'
import { type Figure, timeInTurns } from './figure.ts'

const MESSAGES = 10_000
const ROUNDS = 30

export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const db = new ChatHistoryDb({ locateFile: () => join(folder, 'chats.db'), now: Date.now, log: console.error })
  try {
    return [...(await measureEngineFiles(folder)), ...(await measureChats(db))]
  } finally {
    // Closed first, since its file lies in the folder that goes next.
    db.closeChatsDb()
    rmSync(folder, { recursive: true })
  }
}

const textOf = (index: number) => `Message ${index}: ${'some more words '.repeat(10)}`

async function measureEngineFiles(root: string): Promise<Figure[]> {
  const store = new ChatSessionFileStore({ root, log: console.error })
  // The keys serve as session ids, and their order decides which result is called long and which
  // short below.
  const conversations = { long: MESSAGES, short: 1 }
  const kept = Object.entries(conversations).map(([sessionId, count]) => {
    const messages = Array.from(
      { length: count },
      (_, index): MainChatMessage => ({ role: 'user', content: textOf(index), timestamp: index }),
    )
    return { sessionId, projectPath: null, createdAt: 1, updatedAt: Date.now(), model: null, messages }
  })
  // Both files exist before the timing starts, so each round saves to a conversation that is
  // already kept.
  for (const session of kept) store.saveSession(session)
  const [long, short] = await timeInTurns(
    ROUNDS,
    ...kept.map((session) => () => {
      // The message goes into the shared array itself, and the copy below refers to that same
      // array. A conversation therefore grows by one with each call: the short one holds 2
      // messages after the first and 3 after the second.
      session.messages.push({ role: 'assistant', content: textOf(0), timestamp: 0 })
      store.saveSession({ ...session, updatedAt: Date.now() })
    }),
  )
  const [opened, parsed] = await timeInTurns(
    ROUNDS,
    () => store.loadSessionRecord('long'),
    () => JSON.parse(readFileSync(join(root, 'sessions', 'long.json'), 'utf8')),
  )
  return [
    {
      figure: `keeping a message of the engine's, after ${MESSAGES} others`,
      measured: long!,
      yardstick: 'in a new conversation',
      yardstickMeasured: short!,
    },
    {
      figure: `going on with a conversation of ${MESSAGES} messages`,
      measured: opened!,
      yardstick: 'parsing its file',
      yardstickMeasured: parsed!,
    },
  ]
}

async function measureChats(db: ChatHistoryDb): Promise<Figure[]> {
  const record = (id: string, content: string): ChatMessageRecord => ({ id, role: 'user', content, timestamp: 1 })
  const messages = Array.from({ length: MESSAGES }, (_, index) => record(`${index}`, textOf(index)))
  db.saveMessages({ id: 'long', title: null, model: null, createdAt: 1, updatedAt: 1 }, messages)
  // The answer so far in each chat, which grows by 16 characters with each call.
  const streamed = { long: '', short: '' }
  const stream = (chat: 'long' | 'short') => {
    streamed[chat] += 'some more words '
    // The id stays the same while the text grows, as with an answer that streams: the third call
    // saves 48 characters under the id of the first. With a new id each time, the chat would gain
    // messages instead.
    db.saveMessage(chat, record(`streamed ${chat}`, streamed[chat]))
  }
  const [long, short] = await timeInTurns(
    ROUNDS,
    () => stream('long'),
    () => stream('short'),
  )
  // The yardstick reads the same rows in order of time but makes no records of them. It is
  // prepared outside the timing.
  const rows = db.openChatsDb().prepare('SELECT * FROM messages WHERE conversation_id = ? ORDER BY created_at')
  const [opened, read] = await timeInTurns(
    ROUNDS,
    () => db.getMessages('long'),
    () => rows.all('long'),
  )
  return [
    {
      figure: `saving an answer that streams, after ${MESSAGES} messages`,
      measured: long!,
      yardstick: 'in a new chat',
      yardstickMeasured: short!,
    },
    {
      figure: `opening a chat of ${MESSAGES} messages`,
      measured: opened!,
      yardstick: 'reading its rows',
      yardstickMeasured: read!,
    },
  ]
}
