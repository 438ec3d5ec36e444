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
    assert.ok(whileWriting.length >= 5 && whileWriting.length <= 12, `${whileWriting.length} saved in three seconds`)
    overlay.report(completeRun)
    const saved = overlay.sentOn('tarvio:chat-save-message').map(([, message]) => message as ChatMessageRecord)
    assert.equal(new Set(saved.map(({ id }) => id)).size, 1)
    assert.match(saved.at(-1)!.content, /^0 1 2 .* 179$/)
  } finally {
    mock.timers.reset()
  }
})

test('what could not be saved is sent again with the next change', async (t) => {
  t.mock.method(console, 'warn', () => {})
  const overlay = openOverlay()
  overlay.link.answer('tarvio:chat-save-message', () => {
    throw new Error('gone')
  })
  await overlay.store.getState().sendMessage('Keep this')
  await settled()
  overlay.link.answer('tarvio:chat-save-message', () => undefined)
  overlay.report(beginRun, say('Kept'), completeRun, completeRun)
  const saved = overlay.sentOn('tarvio:chat-save-message').map(([, message]) => (message as ChatMessageRecord).content)
  assert.deepEqual(saved, ['Keep this', 'Keep this', 'Kept'])
})
