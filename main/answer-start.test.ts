/*
 * Checks that an endless binary answer is refused after a few chunks.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readAnswerStart } from './answer-start.ts'

test('of a film no more is fetched than shows that it is no text', async () => {
  let sent = 0
  const film = new ReadableStream({
    pull(controller) {
      sent++
      controller.enqueue(new Uint8Array(1_000))
    },
  })
  await assert.rejects(readAnswerStart(new Response(film), 1_000_000), /without plain text/)
  // Streams may pull slightly ahead; reading the full million characters would take about a
  // thousand pulls.
  assert.ok(sent < 9)
})
