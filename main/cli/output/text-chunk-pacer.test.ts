import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { TextChunkPacer } from './text-chunk-pacer.ts'

const text = (value: string) => ({ type: 'text_chunk', text: value }) as const
const error: NormalizedEvent = { type: 'error', message: 'stopped', isError: true }

const paced = [
  { rule: 'four characters at a time', pushed: [text('0123456789')], pieces: ['0123', '4567', '89'] },
  { rule: 'more while much is waiting', pushed: [text('a'.repeat(2001))], pieces: ['a'.repeat(12), 'aaaa'] },
  { rule: 'never half an emoji', pushed: [text('abc😀def')], pieces: ['abc', '😀de', 'f'] },
  { rule: 'all at once before anything else', pushed: [text('0123456'), text('789'), error], pieces: ['0123456789'] },
]
for (const { rule, pushed, pieces } of paced) {
  test(`text is handed on ${rule}`, (t) => {
    const { pacer, sent, wait } = startPacer(t)
    for (const event of pushed) pacer.push(event)
    for (const _ of pieces) wait()
    assert.deepEqual(sent.slice(0, pieces.length), pieces.map(text))
    assert.ok(pushed.every((event) => event.type === 'text_chunk') || sent.at(-1) === error)
  })
}

test('a pacer that was disposed of says nothing more', (t) => {
  const { pacer, sent, wait } = startPacer(t)
  pacer.push(text('waiting'))
  pacer.dispose()
  pacer.push(error)
  pacer.flush()
  wait()
  assert.deepEqual(sent, [])
})

function startPacer(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const sent: NormalizedEvent[] = []
  return { pacer: new TextChunkPacer({ sink: (event) => sent.push(event) }), sent, wait: () => t.mock.timers.tick(14) }
}
