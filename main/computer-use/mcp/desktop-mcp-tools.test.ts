import assert from 'node:assert/strict'
import { test } from 'node:test'
import { DesktopMcpTools } from './desktop-mcp-tools.ts'

test('a call that is taken back while it waits for another one does nothing', async () => {
  const done: string[] = []
  const taken = Promise.withResolvers<{ x: number; y: number }>()
  const input = {
    until: () => input,
    getCursorPosition: () => taken.promise,
    keyPress: async (key: string) => void done.push(key),
    keyCombo: async (keys: string[]) => void done.push(keys.join(' ')),
  }
  const screen = {
    captureRegionHash: async () => '',
    getTargetDisplay: async () => ({ width: 800, height: 600 }),
    captureScreenshot: async () => 'data:image/jpeg;base64,AAAA',
  }
  const tools = new DesktopMcpTools({ input, screen, log() {} } as never)
  const press = (key: string, signal = new AbortController().signal) =>
    tools.handleCuaToolCall('cua_key_press', { keys: [key] }, signal)
  const cli = new AbortController()
  const calls = [press('a'), press('b', cli.signal), press('c')]
  cli.abort()
  taken.resolve({ x: 0, y: 0 })
  assert.deepEqual(
    (await Promise.all(calls)).map(({ isError = false }) => isError),
    [false, true, false],
  )
  await press('cmd+c')
  assert.deepEqual(done, ['a', 'c', 'cmd c'])
})
