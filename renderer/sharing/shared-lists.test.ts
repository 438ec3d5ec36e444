/*
 * Checks how the sharing panel's rows are merged, ordered and filtered, and where the size warning
 * begins.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { OpenWindow } from '../../window-bridge/prompt-context.ts'
import { isTooMuch, listTabRows, listWindowRows } from './shared-lists.ts'

test('each address has one row, what is shared comes first, and a connected browser has no windows', () => {
  const tab = (tabId: number, url: string) => ({ tabId, url, title: '' })
  const tabs = [tab(1, 'a'), tab(2, 'b'), tab(3, 'a'), tab(4, 'c')]
  // Tabs 1 and 3 share address 'a', so they become one row that keeps the first tabId and counts
  // 2. Tab 4 is shared and moves to the front.
  const rows = listTabRows(tabs, [tab(4, 'c')])
  assert.deepEqual(
    rows.map(({ tabId, count }) => [tabId, count]),
    [
      [4, 1],
      [1, 2],
      [2, 1],
    ],
  )
  const windows = ['Notes', 'google chrome', 'Mail', 'Google-chrome'].map(
    (ownerName, id) => ({ id, ownerName }) as OpenWindow,
  )
  // 'Mail' (id 2) is the shared one. When connected, ids 1 and 3 drop out, although their names
  // differ in case and hyphen.
  const names = (isConnected: boolean) => listWindowRows(windows, [windows[2]!], isConnected).map(({ id }) => id)
  assert.deepEqual(
    [names(true), names(false)],
    [
      [2, 0],
      [2, 0, 1, 3],
    ],
  )
  // The limit is 128,000 × 0.3 = 38,400 tokens: 25 tabs make 37,500, 26 make 39,000.
  assert.deepEqual([isTooMuch(25, 0, 128_000), isTooMuch(26, 0, 128_000)], [false, true])
})
