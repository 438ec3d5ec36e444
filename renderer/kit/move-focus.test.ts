/*
 * Pins down which row or tab a key leads to, by index alone and without a DOM, for both key sets.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { itemForKey, menuKeys, tabKeys } from './move-focus.ts'

const rows = ['Settings', 'Full width', 'Language', 'Sign out']
const none = -1

/**
 * From no row, ArrowUp counts as if from 0: (0 + 4 - 1) % 4 = 3, the last. A letter is sought from
 * the row after the current one, so "S" on Settings finds Sign out, and from there wraps round to
 * Settings.
 */
const menuMoves = [
  { key: 'ArrowDown', from: none, to: 0 },
  { key: 'ArrowDown', from: 3, to: 0 },
  { key: 'ArrowUp', from: none, to: 3 },
  { key: 'ArrowUp', from: 0, to: 3 },
  { key: 'Home', from: 2, to: 0 },
  { key: 'End', from: 0, to: 3 },
  { key: 's', from: none, to: 0 },
  { key: 'S', from: 0, to: 3 },
  { key: 's', from: 3, to: 0 },
  { key: 'x', from: 1, to: null },
  { key: ' ', from: 1, to: null },
  { key: 'Enter', from: 1, to: null },
]
for (const { key, from, to } of menuMoves) {
  test(`in a menu, "${key}" leads from ${rows[from] ?? 'no row'} to ${rows[to ?? none] ?? 'no other'}`, () => {
    assert.equal(itemForKey(key, rows, from, menuKeys), to)
  })
}

test('tabs are moved through sideways, and letters are left to the page', () => {
  assert.equal(itemForKey('ArrowRight', rows, 3, tabKeys), 0)
  assert.equal(itemForKey('ArrowLeft', rows, 0, tabKeys), 3)
  assert.equal(itemForKey('ArrowDown', rows, 0, tabKeys), null)
  assert.equal(itemForKey('s', rows, 0, tabKeys), null)
})
