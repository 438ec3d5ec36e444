/*
 * Checks that UserInput keeps a held mouse button with its tab: pressed in `shop`, its move and
 * release go there although `mail` is passed, and the next press goes to `mail`.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BrowserTab } from './browser-tab.ts'
import { UserInput } from './user-input.ts'

test('a button is let go of in the tab in which it was pressed, whichever the agent shows by then', async () => {
  const calls: string[] = []
  const openTab = (name: string) =>
    ({
      call: async (_method: string, { type }: { type: string }) => calls.push(`${name} ${type}`),
    }) as unknown as BrowserTab
  const [shop, mail] = [openTab('shop'), openTab('mail')]
  const input = new UserInput({ read: async () => '', write: async () => {} })
  const mouse = { x: 1, y: 1, button: 'left', clickCount: 1 } as const
  input.send(shop, { type: 'mouseDown', ...mouse })
  input.send(mail, { type: 'mouseMove', ...mouse })
  input.send(mail, { type: 'mouseUp', ...mouse })
  input.send(mail, { type: 'mouseDown', ...mouse })
  // send() returns at once and works through a chain of promises; setImmediate fires after that
  // chain has run.
  await new Promise(setImmediate)
  assert.deepEqual(calls, ['shop mousePressed', 'shop mouseMoved', 'shop mouseReleased', 'mail mousePressed'])
})
