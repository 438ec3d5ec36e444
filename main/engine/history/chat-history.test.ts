/*
 * Runs ChatHistory on a real temporary folder and compares what its database holds afterwards.
 * Session files are written as the engine leaves them and rows as the pages store them, and
 * mount() has to bring the two in line. An empty database takes in the conversations of the files,
 * one with chats gets lost messages back, and a damaged one is restored as far as possible. The
 * variables below are set anew before each test, and `account` decides in which subfolder the
 * session files and the database lie.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { damageDatabase } from '../../database-fixture.ts'
import { FileMemory, MemorySync } from '../../memory/index.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { ChatHistory } from './chat-history.ts'
import { ChatSessionFileStore } from './chat-session-file-store.ts'
import { LegacyMemoryFile } from './legacy-memory-file.ts'
import { migrateLegacyMainChatMemory } from './migrate-legacy-memory.ts'

const MINUTE = 60_000
/**
 * A fixed time for both the data and the clock of ChatHistory, so that the tests can compare times
 * exactly.
 */
const START = 1_800_000_000_000
let folder: string
let account: string
let history: ChatHistory
let logged: string[]
let notes: FileMemory
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvio-history-'))
  account = 'user_A'
  logged = []
  // With assert.fail as its log, a line logged by the memory sync fails the test.
  notes = new FileMemory({
    dir: join(folder, 'notes'),
    memorySync: new MemorySync({ now: Date.now, log: assert.fail }),
    now: Date.now,
  })
  // The path is put together at each call from the current `account`, so a test switches accounts
  // by assigning that variable.
  history = new ChatHistory({
    accounts: { getAccountUserDataPath: (...segments) => join(folder, account, ...segments) },
    engine: { setPersistence: () => {} },
    chatMemory: { mainChatMemory: notes },
    // The clock stands still, so a refill hands START - 2_000 to the repair as its limit.
    now: () => START,
    log: (line) => logged.push(line),
  })
})
afterEach(() => {
  // The database goes first, because some systems refuse to delete a file that is still open.
  history.closeChatsDb()
  rmSync(folder, { recursive: true })
})

/** Texts of the user and the model in turn; "!name" is a tool's result. Each comes a second after the other. */
function keepSession(sessionId: string, texts: string[], startedAt = START) {
  const sessionFiles = new ChatSessionFileStore({ root: join(folder, account, 'tarvio'), log: assert.fail })
  const messages = texts.map((text, index): MainChatMessage => {
    const timestamp = startedAt + index * 1_000
    // The text with its "!" serves as the call's id here and in the assistant's message before it;
    // the tool's name is the text without it. Of the other texts, the one at index 0 is the user's
    // and all later ones are the assistant's.
    if (text.startsWith('!')) return { role: 'tool', content: 'result', timestamp, tool_call_id: text }
    if (index === 0) return { role: 'user', content: text, timestamp }
    // After the last text there is nothing to call: '' does not start with "!", and spreading the
    // resulting false adds no tool_calls.
    const next = texts[index + 1] ?? ''
    const call = { id: next, type: 'function' as const, function: { name: next.slice(1), arguments: '{}' } }
    return { role: 'assistant', content: text, timestamp, ...(next.startsWith('!') && { tool_calls: [call] }) }
  })
  // One second after the last message: four texts from START on give START + 4_000.
  const updatedAt = startedAt + texts.length * 1_000
  sessionFiles.saveSession({ sessionId, projectPath: null, createdAt: startedAt, updatedAt, model: 'm', messages })
}

const textsOf = (id: string) =>
  history.db.getMessages(id).map(({ role, content, toolName }) => (role === 'tool' ? `!${toolName}` : content))

test('an empty database gets every conversation that can be read, each with its own title and times', () => {
  // 16 times 5 characters and 8 more make 88, too long for a title. The one expected below keeps
  // 77 and adds three dots, which makes 80.
  const long = `${'word '.repeat(16)}and more`
  keepSession('long', [long, 'Looking', '!search', 'Found'])
  keepSession('short', ['[Current message:]\nHi', 'Hello'], START - MINUTE)
  // This is valid JSON, but its one message has neither role nor timestamp, so the conversation
  // must not turn up below.
  writeFileSync(join(folder, account, 'tarvio', 'sessions', 'bad.json'), '{"updatedAt":1,"messages":[{}]}')
  // A table that refuses one of the conversations stands for whatever can go wrong with a single one.
  keepSession('refused', ['No', 'Yes'])
  // Opening the database first creates the `messages` table that the trigger needs. It refuses the
  // second message of 'refused', and the list below shows that no conversation stays behind for
  // the first one either.
  history.db.openChatsDb().exec(`CREATE TRIGGER refusal BEFORE INSERT ON messages WHEN new.content = 'Yes'
    BEGIN SELECT RAISE(ABORT, 'refused'); END`)
  history.mount()
  assert.deepEqual(textsOf('long'), [long, 'Looking', '!search', 'Found'])
  assert.deepEqual(
    history.db.listAllConversations().map(({ title, createdAt, updatedAt }) => [title, createdAt, updatedAt]),
    [
      [`${long.slice(0, 77)}...`, START, START + 4_000],
      ['Hi', START - MINUTE, START - MINUTE + 2_000],
    ],
  )
  // Four messages of 'long' and two of 'short' make six. The flag `s` lets the pattern reach
  // across the joined lines.
  assert.match(logged.join('\n'), /refused not backfilled.*conversations=2 messages=6/s)

  // The database now has conversations, so a file that matches none of them is not taken in. The
  // trigger does not refuse either text and cannot be the reason.
  keepSession('later', ['Not stored by a page', 'No'])
  history.mount()
  assert.equal(history.db.getConversation('later'), null)
})

test('chats that the user has deleted do not come back at the next start', () => {
  keepSession('first', ['Hi', 'Hello'])
  history.mount()
  history.db.deleteConversation('first')
  // Closing makes the second mount open the file again, as after a restart. An empty list must
  // then not pass for a database that was never filled.
  history.closeChatsDb()
  history.mount()
  assert.deepEqual(history.db.listAllConversations(), [])
})

const PROMPT = 'Book a table'
/**
 * In a session these become a prompt, an assistant's message with a call, the result of `phone`
 * and the answer, at START and one, two and three seconds later.
 */
const answered = [PROMPT, 'Calling', '!phone', 'Done']
/**
 * The id comes from role and text, so two equal messages would share one, which the primary key of
 * `messages` forbids; such tests pass ids of their own. The time is 40 ms before the session's
 * prompt.
 */
const stored = (role: ChatMessageRecord['role'], content: string, fields: Partial<ChatMessageRecord> = {}) => ({
  ...{ id: `${role} ${content}`, role, content, timestamp: START - 40 },
  ...fields,
})
/**
 * What the chat 'tab' holds before mounting, and the texts it must show afterwards. In the second
 * case the card's time, START + 1_500, lies between 'Calling' at 1_000 and 'Done' at 3_000, so it
 * keeps its place although the session has the result at 2_000. In the third, what is left of the
 * chat is a title that begins like the prompt apart from case, and an answer with the same text
 * and time as the session's last message.
 */
const repairs: {
  rule: string
  messages: ChatMessageRecord[]
  texts: string[]
  title?: string
  startedAt?: number
  sessionId?: string
}[] = [
  {
    rule: 'an answer that was lost comes back, and the prompt stays one',
    messages: [stored('user', PROMPT)],
    texts: answered,
  },
  {
    rule: 'a tool card that is there is not added again',
    messages: [stored('user', PROMPT), stored('tool', '', { toolName: 'phone', timestamp: START + 1_500 })],
    texts: answered,
  },
  {
    rule: 'a lost prompt comes back',
    messages: [stored('assistant', 'Done', { timestamp: START + 3_000 })],
    title: 'book a...',
    texts: [PROMPT, '!phone', 'Done'],
  },
  {
    rule: 'a chat with an answer stays as it is',
    messages: [stored('user', PROMPT), stored('assistant', 'No')],
    texts: [PROMPT, 'No'],
  },
  {
    rule: 'a chat of an hour before is another',
    messages: [stored('user', PROMPT)],
    texts: [PROMPT],
    startedAt: START - 60 * MINUTE,
  },
  {
    rule: 'its own session counts, whatever it began with',
    messages: [stored('user', 'Yes')],
    texts: ['Yes', ...answered],
    sessionId: 'tab',
  },
]
for (const { rule, messages, texts, title = 'Table', startedAt = START, sessionId = 'session' } of repairs) {
  test(rule, () => {
    keepSession(sessionId, answered, startedAt)
    const conversation = { id: 'tab', title, model: null, createdAt: START - 40, updatedAt: START - 40 }
    history.db.saveMessages(conversation, messages)
    // The second mount meets a chat that is already repaired and must add nothing.
    for (let start = 0; start < 2; start++) history.mount()
    assert.deepEqual(textsOf('tab'), texts)
    // Messages that come back change neither the title nor the times of the chat.
    assert.deepEqual(history.db.getConversation('tab'), conversation)
  })
}

test('chats in a damaged file come back as far as possible, each once', () => {
  const path = join(folder, account, 'tarvio-chats.db')
  const list = () => history.db.listConversations().map(({ id, title }) => [id, title, ...textsOf(id)])
  // A minute back, and so before the limit of START - 2_000 that a refill gives the repair.
  const time = START - MINUTE
  keepSession('session', [PROMPT, 'Done'], time)
  history.db.noteBackfillDone()
  history.db.saveMessages({ id: 'tab', title: 'Dinner', model: null, createdAt: time, updatedAt: time }, [
    stored('user', PROMPT),
    stored('assistant', 'Done'),
  ])
  history.closeChatsDb()
  damageDatabase(path, 'messages')
  // The row of 'tab' outlives the damage to `messages`, so its texts have to return under the
  // title 'Dinner', without a second conversation for the session file.
  for (let start = 0; start < 2; start++) history.mount()
  assert.deepEqual(list(), [['tab', 'Dinner', PROMPT, 'Done']])
  history.closeChatsDb()
  damageDatabase(path, 'conversations')
  // Nothing is mounted after closing, so #refill returns at once and the chat has to come from the
  // database file alone. Its title was lost with `conversations`; the prompt takes its place and
  // therefore stands here twice.
  assert.deepEqual(list(), [['tab', PROMPT, PROMPT, 'Done']])
})

test('a chat that failed does not get the answer of the next one, which began with the same words', () => {
  keepSession('answered', ['Hi', 'Hello'], START + MINUTE)
  // Both chats have the same title and prompt, and their messages the same time, so it is
  // `createdAt` that sets them a minute apart.
  const keep = (id: string, createdAt: number, messages: ChatMessageRecord[]) =>
    history.db.saveMessages({ id, title: 'Hi', model: null, createdAt, updatedAt: createdAt }, messages)
  keep('failed', START, [stored('user', 'Hi')])
  keep('next', START + MINUTE, [stored('user', 'Hi', { id: '2' }), stored('assistant', 'Hello', { id: '3' })])
  history.mount()
  assert.deepEqual(textsOf('failed'), ['Hi'])
})

test('a chat with an agent that came from the cloud does not get what was deleted from the main chat', () => {
  // The session looks like a match: its prompt begins with the title 'Nora', and both start at
  // START.
  keepSession('deleted', ['Nora, please', 'Yes'])
  history.db.noteBackfillDone()
  history.db.saveConversation({ id: 'dm:nora', title: 'Nora', model: null, createdAt: START, updatedAt: START })
  history.mount()
  assert.deepEqual(textsOf('dm:nora'), [])
})

test('a question that was asked again until the app ended stands in its chat once', () => {
  const sessionFiles = new ChatSessionFileStore({ root: join(folder, account, 'tarvio'), log: assert.fail })
  const asked = { role: 'user', content: 'Hi', timestamp: START } as const
  // Two messages with the same text and time that differ in their place id. keepSession cannot
  // write these, as it gives the user one message.
  const messages = ['1', '2'].map((id) => ({ ...asked, place: { id, after: null } }))
  sessionFiles.saveSession({
    sessionId: 's',
    projectPath: null,
    createdAt: START,
    updatedAt: START,
    model: 'm',
    messages,
  })
  const conversation = { id: 'tab', title: 'Hi', model: null, createdAt: START, updatedAt: START }
  history.db.saveMessages(conversation, [stored('user', 'Hi')])
  history.mount()
  assert.deepEqual(textsOf('tab'), ['Hi'])
})

test('after a switch of accounts the chats are those of the other account', () => {
  history.mount()
  history.db.saveMessage('tab', stored('user', 'Mine'))
  history.closeChatsDb()
  account = 'user_B'
  history.mount()
  assert.deepEqual(history.db.listConversations(), [])
  history.closeChatsDb()
  account = 'user_A'
  // No mount is needed here: reading opens the database again, at the path of the account that is
  // now set.
  assert.deepEqual(textsOf('tab'), ['Mine'])
})

test('what an earlier version remembered becomes notes, each once, also when the app ends in between', async () => {
  const root = join(folder, account, 'tarvio')
  const legacy = new LegacyMemoryFile({ root, now: () => START })
  for (const name of ['Dog', 'Car']) legacy.appendMemory(` ${name}\n`, `About ${name}`)
  // Case and the double space do not matter: the query becomes 'about dog', which is found in the
  // content 'About Dog'.
  assert.deepEqual(
    legacy.searchMemory('ABOUT  dog').map(({ key }) => key),
    ['Dog'],
  )
  // The list is oldest first, so this is the entry that was appended first.
  const [dog] = legacy.listLegacyMemoryEntries()
  const description = `Migrated from legacy main chat memory (${new Date(START).toISOString()})`
  // Leaves things as a migration would that ended after its first note; the run below must add
  // 'Car' and not a second 'Dog'.
  notes.saveNamedNote(dog!.key, dog!.content, { description, type: 'reference' })
  await migrateLegacyMainChatMemory(legacy, { mainChatMemory: notes })
  assert.deepEqual(
    notes
      .list()
      .map(({ name }) => name)
      .sort(),
    ['Car', 'Dog'],
  )
  // The migration has moved the file away, so there is nothing left to list or to archive.
  assert.deepEqual([legacy.listLegacyMemoryEntries(), legacy.archiveLegacyMemoryEntries()], [[], false])
})
