/*
 * Sends requests through a real `PageCallRegistry` to a database that cannot be opened at first.
 * Writing has to reject, while reading answers with an empty value, and each failure is logged.
 * Then the obstacle goes, and the same database has to work without being created anew.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { PageCallRegistry } from '../../app/page-calls.ts'
import { ChatHistoryDb } from './chat-history-db.ts'
import { answerChatHistoryRequests } from './chat-history-requests.ts'

test('when the chats cannot be reached, pages go on without them, and learn that a message is not stored', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-requests-'))
  t.after(() => rmSync(folder, { recursive: true }))
  // A plain file stands where the folder of the database belongs, so neither the folder nor the
  // file can be made.
  const obstacle = join(folder, 'account')
  writeFileSync(obstacle, '')
  const logged: string[] = []
  const calls = new PageCallRegistry()
  // The engine is a stub, since the requests made here are answered from the database alone.
  answerChatHistoryRequests(calls.answer, {
    tarvioEngine: { restoreSession: () => false, listSessions: () => [], loadSession: () => [] },
    chatHistory: {
      db: new ChatHistoryDb({ locateFile: () => join(obstacle, 'chats.db'), now: Date.now, log: () => {} }),
    },
    logMain: (line) => logged.push(line),
  })
  const ask = (channel: string, ...args: unknown[]) => calls.request({} as never, channel, args)
  const message = { id: '1', role: 'user', content: 'Hi', timestamp: 1 }

  await assert.rejects(ask('tarvio:chat-save-message', 'tab', message))
  assert.deepEqual(await ask('tarvio:chat-get-messages', 'tab'), [])
  assert.equal(await ask('tarvio:chat-get-conversation', 'tab'), null)
  // One line for the write and one for each of the two reads.
  assert.equal(logged.length, 3)
  assert.match(logged[0]!, /^\[chat-store\] saveMessage failed: ./)

  rmSync(obstacle)
  await ask('tarvio:chat-save-message', 'tab', message)
  assert.deepEqual(await ask('tarvio:chat-get-messages', 'tab'), [message])
})
