/*
 * Checks DesktopMcpTools against fake input and screen objects, so no real pointer or display is
 * touched. Each fake notes what it was asked to do, and the assertions read those notes together
 * with the isError flags of the results. The `as never` casts let a fake leave out whatever the
 * tested path doesn't call.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DesktopMcpTools } from './desktop-mcp-tools.ts'

test('a call that is taken back while it waits for another one does nothing', async () => {
  const done: string[] = []
  const taken = Promise.withResolvers<string>()
  const input = {
    until: () => input,
    keyPress: async (key: string) => void done.push(key),
    keyCombo: async (keys: string[]) => void done.push(keys.join(' ')),
  }
  const screen = {
    getTargetDisplay: async () => ({ width: 800, height: 600 }),
    captureScreenshot: () => taken.promise,
  }
  // All three calls share this one instance, because the queue under test belongs to it. The abort
  // comes before the turn of "b", which therefore ends as an error without reaching keyPress.
  const tools = new DesktopMcpTools({ input, screen, log() {} } as never)
  const press = (key: string, signal = new AbortController().signal) =>
    tools.handleCuaToolCall('cua_key_press', { keys: [key] }, signal)
  const cli = new AbortController()
  const calls = [press('a'), press('b', cli.signal), press('c')]
  cli.abort()
  taken.resolve('data:image/jpeg;base64,AAAA')
  assert.deepEqual(
    (await Promise.all(calls)).map(({ isError = false }) => isError),
    [false, true, false],
  )
  await press('cmd+c')
  assert.deepEqual(done, ['a', 'c', 'cmd c'])
})

test('a text counts as typed wherever it appears', async () => {
  const typed: string[] = []
  const input = { until: () => input, typeText: async (text: string) => void typed.push(text) }
  const screen = {
    getTargetDisplay: async () => ({ width: 800, height: 600 }),
    // The picture is made from what was typed so far, so typing alone makes the second one differ
    // from the first.
    captureScreenshot: async () => `data:image/jpeg;base64,${btoa(typed.join())}`,
  }
  const tools = new DesktopMcpTools({ input, screen, log() {} } as never)
  const { content, isError } = await tools.handleCuaToolCall('cua_type', { text: 'Ada' }, new AbortController().signal)
  assert.equal(isError, undefined)
  assert.partialDeepStrictEqual(content[1], { type: 'image', data: btoa('Ada') })
})
