/*
 * Checks ChatSessionFileStore on real files: the exact text it writes, whether it extends a file
 * or replaces it, and what it still reads from files that are cut off or damaged. One test kills a
 * separate program while it saves. Each test has a folder of its own, and opening a second store
 * on it stands for a restart, since a new store remembers nothing of earlier writes.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import type { SavedChatSession } from '../chat-persistence.ts'
import type { MainChatMessage } from '../main-chat-session.ts'
import { ChatSessionFileStore } from './chat-session-file-store.ts'

let root: string
let store: ChatSessionFileStore
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarvio-sessions-'))
  store = openStore()
})
afterEach(() => rmSync(root, { recursive: true }))

const openStore = () => new ChatSessionFileStore({ root, log: () => {} })
const fileOf = (sessionId: string) => join(root, 'sessions', `${sessionId}.json`)

function session(fields: Partial<SavedChatSession> = {}): SavedChatSession {
  const messages: MainChatMessage[] = [{ role: 'user', content: 'Hello', timestamp: 1 }]
  return { sessionId: 'a', projectPath: null, createdAt: 1, updatedAt: 1_000, model: null, messages, ...fields }
}

test('a saved conversation is whole JSON at any time, and what was written stays in place', () => {
  const messages = [...session().messages]
  // Returns the inode: the same number means that the file was extended in place, another that a
  // new file took its place.
  const save = (fields: Partial<SavedChatSession> = {}) => {
    const record = session({ ...fields, messages })
    store.saveSession(record)
    assert.equal(readFileSync(fileOf('a'), 'utf8'), JSON.stringify(record, null, 2))
    return statSync(fileOf('a')).ino
  }
  const file = save()
  const call = { id: '1', type: 'function' as const, function: { name: 'read', arguments: '{"path":' } }
  messages.push({ role: 'assistant', content: null, timestamp: 2, tool_calls: [call] })
  // 2_000 has as many digits as 1_000, so the head keeps its length and can be written over in
  // place.
  assert.equal(save({ updatedAt: 2_000 }), file)
  // The umlauts make bytes and characters differ in number, the lone surrogate has to survive as
  // an escape, and the rest looks like the end of a session file without being one.
  messages.push({ role: 'tool', content: 'Grüße \ud800\n    }\n  ]\n}', timestamp: 3, tool_call_id: '1' })
  assert.equal(save(), file)

  store = openStore()
  // The loaded messages replace the old objects because the store knows a file's end by the
  // identity of its last message.
  messages.splice(0, 3, ...store.loadSessionRecord('a')!.messages, { role: 'user', content: 'Again', timestamp: 4 })
  assert.equal(save(), file)
  // The longer model and path change the length of the head, so the file is written anew.
  assert.notEqual(save({ model: 'gpt-5.4', projectPath: '/work' }), file)
  writeFileSync(fileOf('a'), 'changed by somebody else')
  save()
})

test('whenever the app is killed, every message that was saved is there once, and the chat goes on', async () => {
  const writer = join(import.meta.dirname, 'endless-session-writer.ts')
  for (let run = 0; run < 8; run++) {
    // Every run goes on with the same conversation, so a file harmed by one kill would show in the
    // next.
    const program = spawn(process.execPath, [writer, root, 'killed'], { stdio: ['ignore', 'pipe', 'inherit'] })
    let printed = ''
    program.stdout.on('data', (text) => (printed += text))
    await once(program.stdout, 'data')
    // The kill comes 0 to 21 ms after the first output, to meet different moments of a save.
    setTimeout(() => program.kill('SIGKILL'), run * 3)
    await once(program, 'close')
    // The writer prints after saving, so the file may hold more messages than the last number
    // says, but not fewer.
    const saved = Number(printed.trimEnd().split('\n').at(-1))
    const { messages } = store.loadSessionRecord('killed')!
    assert.ok(messages.length >= saved, `${messages.length} of ${saved} messages`)
    // Each timestamp is the message's index, so a lost or doubled message would break the row 0,
    // 1, 2 and so on.
    assert.deepEqual(
      messages.map(({ timestamp }) => timestamp),
      [...messages.keys()],
    )
  }
})

test('conversations are listed among damaged files, newest first, each with what the user typed first', () => {
  const prompt = '[Connected services in Tarvio]\n- Mail\n\nPlan my trip'
  // Longer than the 64 KB that are read at first, so the whole file is needed to find the prompt.
  const picture = { name: 'a', dataUrl: `data:image/png;base64,${'A'.repeat(100_000)}` }
  const trip: MainChatMessage[] = [
    { role: 'system', content: 'x', timestamp: 1 },
    { role: 'user', content: prompt, timestamp: 2, imageAttachments: [picture] },
    { role: 'assistant', content: 'Where to?', timestamp: 3 },
  ]
  store.saveSession(session({ sessionId: 'trip', messages: trip, projectPath: '/work/travel', updatedAt: 2_000 }))
  store.saveSession(session({ sessionId: 'other', projectPath: '/work/other' }))
  store.saveSession(session({ sessionId: 'cut off', updatedAt: 500, messages: trip }))
  // The missing 30 bytes reach into the last message; the two before it must still be readable.
  writeFileSync(fileOf('cut off'), readFileSync(fileOf('cut off')).subarray(0, -30))
  // 1e99 is a number but no time a Date can hold: toISOString would throw on it and spoil the
  // whole list.
  const damaged = [
    '',
    '{',
    '[]',
    'null',
    '{"updatedAt":1}',
    '{"updatedAt":"x","messages":[]}',
    '{"updatedAt":1e99,"messages":[]}',
  ]
  for (const [index, text] of damaged.entries()) writeFileSync(fileOf(`damaged ${index}`), text)
  writeFileSync(`${fileOf('half')}.tmp`, '{}')

  assert.deepEqual(
    store.listSessions().map(({ sessionId }) => sessionId),
    ['trip', 'other', 'cut off'],
  )
  assert.deepEqual(store.listSessions('/work/travel')[0], {
    sessionId: 'trip',
    slug: 'travel',
    firstMessage: 'Plan my trip',
    lastTimestamp: '1970-01-01T00:00:02.000Z',
    size: statSync(fileOf('trip')).size,
  })
  // 'cut off' has no project and is therefore listed with this one too.
  assert.deepEqual(
    store.listSessions('/work/travel').map(({ sessionId }) => sessionId),
    ['trip', 'cut off'],
  )
  assert.deepEqual(store.loadSessionRecord('cut off')!.messages, trip.slice(0, 2))
  assert.equal(store.loadSessionRecord('damaged 0'), null)
})

test('a timeline names the tools whose results it shows', () => {
  const call = { id: '1', type: 'function' as const, function: { name: 'read', arguments: '' } }
  // The first message has no text and gets no entry, yet it supplies the name for call '1'. No
  // call has the id 'unknown', so that result stays without a name.
  const messages: MainChatMessage[] = [
    { role: 'assistant', content: null, timestamp: 1, tool_calls: [call] },
    { role: 'tool', content: 'text', timestamp: 2, tool_call_id: '1' },
    { role: 'tool', content: null, timestamp: 3, tool_call_id: 'unknown' },
  ]
  store.saveSession(session({ messages }))
  assert.deepEqual(store.loadSessionTimeline('a'), [
    { role: 'tool', content: 'text', toolName: 'read', timestamp: 2 },
    { role: 'tool', content: '', timestamp: 3 },
  ])
  assert.deepEqual(store.loadSessionTimeline('missing'), [])
})

test('no id leads out of the folder', () => {
  // Lies one level above `sessions`, just where '../secret' would lead.
  writeFileSync(join(root, 'secret.json'), JSON.stringify(session()))
  for (const sessionId of ['../secret', 'x/../../secret', '..\\secret', '.', '..', '', 'a\0b']) {
    assert.equal(store.loadSessionRecord(sessionId), null)
    assert.throws(() => store.saveSession(session({ sessionId })))
  }
  assert.ok(!existsSync(join(root, '..json')))
})
