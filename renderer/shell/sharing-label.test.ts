/*
 * Runs sharingPillLabel over a table of shared windows and tabs, one test for each row, and
 * compares the whole label.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { sharingPillLabel } from './sharing-label.ts'

/**
 * 'Mail' twice counts as two windows: the label counts windows, not programs.
 */
const labels = [
  { windows: ['Notes'], tabs: 0, label: 'Sharing Notes' },
  { windows: ['Notes', 'Mail'], tabs: 0, label: 'Sharing 2 windows' },
  { windows: [], tabs: 1, label: 'Sharing 1 tab' },
  { windows: ['Notes', 'Mail', 'Mail'], tabs: 2, label: 'Sharing 3 windows + 2 tabs' },
  { windows: ['Notes'], tabs: 1, isChromeGone: true, label: 'Sharing 1 window + 1 tab · Chrome disconnected' },
]
for (const { windows, tabs, isChromeGone = false, label } of labels) {
  test(`the next prompt shows ${windows.length} windows and ${tabs} tabs: "${label}"`, () => {
    // Only the fields that the label's parameter type picks are built.
    const shared = {
      windows: windows.map((ownerName) => ({ ownerName })),
      tabs: Array.from({ length: tabs }, (_, tabId) => ({ tabId })),
    }
    assert.equal(sharingPillLabel(shared, !isChromeGone), label)
  })
}
