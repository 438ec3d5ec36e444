/*
 * Wraps tools that fail on demand and checks both the answers the model would get and the retry
 * events on the run's span. One ToolReflection serves throughout, because the failures it counts
 * carry over from call to call until resetRunState.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ToolReflection } from './tool-reflection.ts'
import { NOOP_SPAN } from './tracing/trace-span.ts'

test('a tool that throws answers with a hint, and from its third failure in a run on with the advice to go another way', async () => {
  const reflection = new ToolReflection()
  const events: unknown[] = []
  reflection.setRunSpan({
    ...NOOP_SPAN,
    // Keeps just the attempt number, which is compared with the texts below.
    addEvent: (name, attributes) => events.push([name, attributes['tool.retry.attempt']]),
  })
  const failing = (name: string) =>
    reflection.wrap({
      name,
      label: 'Read',
      execute: async (callId: string) => {
        if (callId === 'good') return 'text'
        throw new Error('no such file')
      },
    })
  const read = failing('read')
  assert.equal(read.label, 'Read')
  const answers: unknown[] = []
  // The failure of 'list' in between shows that each name is counted by itself: read 1 and 2, list
  // 1, read 3 and 4.
  for (const tool of [read, read, failing('list'), read, read]) answers.push(await tool.execute('bad'))
  assert.equal(await read.execute('good'), 'text')
  const again = (name: string, attempt: number) =>
    `Tool '${name}' failed: no such file. Attempt ${attempt}/3. Reflect on what went wrong and try again with corrected parameters.`
  // The fourth failure gets the same words, as the text names the limit and not the count.
  const moveOn = "Tool 'read' failed after 3 attempts: no such file. Move on to an alternative approach."
  const failed = (text: string) => ({ content: [{ type: 'text', text }], details: {}, isError: true })
  const texts = [again('read', 1), again('read', 2), again('list', 1), moveOn, moveOn]
  assert.deepEqual(answers, texts.map(failed))
  assert.deepEqual(
    events,
    [1, 2, 1, 3, 4].map((attempt) => ['tool_retry', attempt]),
  )

  // Also puts the silent span back, so the next failure counts as the first and adds no sixth
  // event.
  reflection.resetRunState()
  assert.deepEqual(await read.execute('bad'), failed(again('read', 1)))
  assert.equal(events.length, 5)
})
