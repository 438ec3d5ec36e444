/*
 * Runs `tellOfficeViewport` on a mocked clock against a page that records its messages, so the
 * repeats can be counted without waiting.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { tellOfficeViewport } from './office-viewport.ts'

test('the office scene is told at once and twice more, until the next change', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const told: unknown[] = []
  const scene = { contentWindow: { postMessage: (message: object, origin: string) => told.push([message, origin]) } }
  const page = { querySelector: (selector: string) => (selector === 'iframe[title="Roomlet"]' ? scene : null) }
  const inset = (leftInset: number) => [{ type: 'roomlet:viewport', leftInset }, '*']

  const cancel = tellOfficeViewport(page, 220)
  // 220 is told at once and again at 400 ms. The cancel then drops the repeat due at 2000 ms,
  // which leaves two messages with 220 and three with 0.
  t.mock.timers.tick(400)
  cancel()
  tellOfficeViewport(page, 0)
  t.mock.timers.tick(2_000)
  assert.deepEqual(told, [inset(220), inset(220), inset(0), inset(0), inset(0)])

  // A page without the scene's iframe must neither throw nor add a message.
  tellOfficeViewport({ querySelector: () => null }, 0)
  t.mock.timers.tick(2_000)
  assert.equal(told.length, 5)
})
