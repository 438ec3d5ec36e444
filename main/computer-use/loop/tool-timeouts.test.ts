/*
 * Checks the time limits of tools, who ends a call when the user stops the run, and that the
 * signal given to a tool is aborted once its call is over. The tools here are fakes that do
 * nothing but wait for that signal. Mocked timers let limits of up to a minute pass at once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { runToolWithTimeout } from './tool-timeouts.ts'

/** Works on until it is told to stop, and counts what it does. */
function startTool(name: string, args = {}) {
  // The work never resolves and rejects with "stopped" on abort, so a message of "stopped" shows
  // that the tool ended the call itself, and any other that the runner did.
  const user = new AbortController()
  let signal: AbortSignal | undefined
  const work = (limit: AbortSignal) => {
    signal = limit
    return new Promise<never>((_, reject) => limit.addEventListener('abort', () => reject(new Error('stopped'))))
  }
  // isStopped is a function so that the signal is read when asked, not when the tool starts.
  return { result: runToolWithTimeout(work, { name, args }, user.signal), user, isStopped: () => signal?.aborted }
}

/**
 * 1,000 characters each: 10 s extra for type_text at 10 ms a character and 20 s for browser_type
 * at 20 ms.
 */
const twoTexts = ['type_text', 'browser_type'].map((tool) => ({ tool, args: { text: 'x'.repeat(1_000) } }))
/**
 * The base limit plus the typing time: 5 + 10 = 15 s, 5 + 20 = 25 s, and for the batch 30 + 10 +
 * 20 = 60 s, where the null action is passed over. "toString" exists on every plain object, so it
 * shows that only own keys of the table count and others get the default of 5 s.
 */
const limits = [
  { name: 'press_key', args: {}, timeoutMs: 1_000 },
  { name: 'type_text', args: { text: 'x'.repeat(1_000) }, timeoutMs: 15_000 },
  { name: 'browser_type', args: { text: 'x'.repeat(1_000) }, timeoutMs: 25_000 },
  { name: 'computer_batch', args: { actions: [...twoTexts, null] }, timeoutMs: 60_000 },
  { name: 'toString', args: {}, timeoutMs: 5_000 },
]
for (const { name, args, timeoutMs } of limits) {
  test(`${name} is stopped after ${timeoutMs} ms`, async (t) => {
    // Must come before the tool starts, or its limit would be set on the real clock.
    t.mock.timers.enable({ apis: ['setTimeout'] })
    const tool = startTool(name, args)
    t.mock.timers.tick(timeoutMs - 1)
    assert.equal(tool.isStopped(), false)
    t.mock.timers.tick(1)
    // The timeout settles the race first. The "stopped" that the tool then rejects with comes too
    // late to be seen.
    await assert.rejects(tool.result, { message: `Tool ${name} timed out after ${timeoutMs}ms` })
    assert.equal(tool.isStopped(), true)
  })
}

test('the user stops each tool; those that block say themselves how they ended', async () => {
  // click_element is of the 'cancel' kind, so the runner rejects at once with its own message.
  // drag is of the 'block' kind, so the call waits for the tool's own ending.
  for (const [name, message] of [
    ['click_element', 'Aborted'],
    ['drag', 'stopped'],
  ] as const) {
    const tool = startTool(name)
    tool.user.abort()
    await assert.rejects(tool.result, { message })
    assert.equal(tool.isStopped(), true)
  }
})

test('what a tool has left running is stopped when it answers', async () => {
  let limit: AbortSignal | undefined
  const answer = async (signal: AbortSignal) => {
    limit = signal
    return 'done'
  }
  const { signal } = new AbortController()
  assert.equal(await runToolWithTimeout(answer, { name: 'scroll', args: {} }, signal), 'done')
  // The user's signal was never aborted here, so the abort can come only from the end of the call.
  assert.equal(limit?.aborted, true)
})
