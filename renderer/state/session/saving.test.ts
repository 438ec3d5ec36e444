/*
 * Runs the saver through a whole overlay with a simulated clock and counts what goes out on the
 * channel for saving messages. One test writes a long answer into a stored conversation, the other
 * lets the database refuse every message and later take them. Ticking the clock by hand drives
 * both the save interval and the retry interval.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import type { ChatMessageRecord } from '../../../window-bridge/chat.ts'
import { beginRun, completeRun, openOverlay, say, settled } from './session-fixture.ts'

const LONG_CONVERSATION = Array.from(
  { length: 10_000 },
  (_, index): ChatMessageRecord => ({
    id: `old-${index}`,
    role: index % 2 ? 'assistant' : 'user',
    content: `Message ${index}`,
    timestamp: index,
  }),
)

test('an answer in a long conversation saves itself a few times a second, and nothing else', async () => {
  const overlay = openOverlay({ 'tarvio:chat-get-messages': LONG_CONVERSATION })
  await overlay.store.getState().resumeSession('stored', 'Long')
  assert.equal(overlay.tab().messages.length, 10_000)
  mock.timers.enable({ apis: ['setTimeout'] })
  try {
    overlay.report(beginRun)
    for (let frame = 0; frame < 180; frame++) {
      overlay.report(say(`${frame} `))
      mock.timers.tick(1000 / 60)
    }
    const whileWriting = overlay.sentOn('tarvio:chat-save-message')
    // 180 frames of 1000/60 ms make three seconds, and one save per 400 ms gives about eight. The
    // bounds leave room for the first and last one.
    assert.ok(whileWriting.length >= 5 && whileWriting.length <= 12, `${whileWriting.length} saved in three seconds`)
    overlay.report(completeRun)
    const saved = overlay.sentOn('tarvio:chat-save-message').map(([, message]) => message as ChatMessageRecord)
    assert.equal(new Set(saved.map(({ id }) => id)).size, 1)
    assert.match(saved.at(-1)!.content, /^0 1 2 .* 179$/)
  } finally {
    mock.timers.reset()
  }
})

test('what could not be stored is tried again one by one, and then all of it is stored in its newest form', async (t) => {
  t.mock.method(console, 'warn', () => {})
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const overlay = openOverlay()
  const stored = new Map<string, string>()
  const refuse = () => {
    throw new Error('database or disk is full')
  }
  overlay.link.answer('tarvio:chat-save-message', refuse)
  const tried = () => overlay.sentOn('tarvio:chat-save-message').length
  await overlay.store.getState().sendMessage('Keep this')
  await settled()
  const triedAtFirst = tried()
  overlay.report(beginRun, say('Once '))
  for (const word of ['upon ', 'a ', 'time']) {
    overlay.report(say(word))
    t.mock.timers.tick(500)
    await settled()
  }
  // Fourth step of 500 ms, so the retry interval of 2,000 ms is just over. The new words made no
  // attempts of their own, since a pending retry holds them back.
  t.mock.timers.tick(500)
  await settled()
  assert.equal(tried() - triedAtFirst, 1) // in two seconds
  overlay.report(completeRun)
  overlay.store.getState().closeTab(overlay.tab().id)
  await settled()

  overlay.link.answer('tarvio:chat-save-message', (_tab, message) => {
    const { id, content } = message as ChatMessageRecord
    stored.set(id, content)
  })
  // One retry goes out, and its success releases all the rest, though the tab is closed by now.
  t.mock.timers.tick(2_000)
  await settled()
  assert.deepEqual([...stored.values()].sort(), ['Keep this', 'Once upon a time'])
})
