/*
 * Checks `createNodeClicks` against a table of gestures, with a mocked `setTimeout` so that no
 * test really waits. Each row becomes one test, which plays its clicks and compares what was
 * reported.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createNodeClicks } from './node-clicks.ts'

/**
 * `after` counts the milliseconds since the click before, not since the start.
 */
const gestures: [rule: string, clicks: [id: string, after: number][], reported: string[]][] = [
  ['one click is reported once it can no longer become two', [['a', 0]], ['a']],
  [
    'two in short time are a double click and no click',
    [
      ['a', 0],
      ['a', 100],
    ],
    ['a twice'],
  ],
  [
    'two that are slow are two clicks',
    [
      ['a', 0],
      ['a', 300],
    ],
    ['a', 'a'],
  ],
  [
    'a click on another node drops the first',
    [
      ['a', 0],
      ['b', 100],
    ],
    ['b'],
  ],
]
for (const [rule, clicks, reported] of gestures) {
  test(rule, (t) => {
    t.mock.timers.enable({ apis: ['setTimeout'] })
    const seen: string[] = []
    const nodes = createNodeClicks({ click: (id) => seen.push(id), doubleClick: (id) => seen.push(`${id} twice`) })
    for (const [id, after] of clicks) {
      t.mock.timers.tick(after)
      nodes.click(id)
    }
    // One millisecond short of the limit a last single click must still be unreported, while a
    // double click already is; the next tick completes it.
    t.mock.timers.tick(249)
    assert.equal(seen.length, reported.length - (reported.at(-1)!.endsWith('twice') ? 0 : 1))
    t.mock.timers.tick(1)
    assert.deepEqual(seen, reported)
  })
}
