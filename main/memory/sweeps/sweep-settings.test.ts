/*
 * Feeds raw environment texts to `readSweepSetting` and compares the numbers that come back. The
 * table covers texts that are zero, negative, blank or only partly numeric, and a last check
 * covers a variable that is not set.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readSweepSetting } from './sweep-settings.ts'

type Name = Parameters<typeof readSweepSetting>[1]
const settings: [name: Name, values: Record<string, number>][] = [
  ['TARVIO_DREAM_INTERVAL_HOURS', { '0': 24, '-3': 24, abc: 24, '': 24, Infinity: 24, '0.5': 0.5 }],
  ['TARVIO_DECAY_MAX_RECALL', { '0': 0, ' ': 1, '-1': 1, '2x': 1, '7': 7 }],
  ['TARVIO_REM_MIN_CLUSTER_SIZE', { '0': 0, '-1': 3, '4.7': 4, '5 notes': 5, '': 3 }],
  ['TARVIO_REM_MIN_COSINE', { '-1': -1, abc: 0.75, '0.6x': 0.6, '': 0.75 }],
  ['TARVIO_DREAM_PROMOTE_THRESHOLD', { '': 0, '-1': -1, abc: Number.NaN }],
  ['TARVIO_DREAM_DIARY_RATE_LIMIT_HOURS', { '': 24, '0': 0, '6': 6 }],
]
test('each setting is read in its own way', () => {
  for (const [name, values] of settings) {
    for (const [text, value] of Object.entries(values)) {
      // Strict `equal` compares with `Object.is`, so the expected NaN matches a NaN result.
      assert.equal(readSweepSetting({ [name]: text }, name), value, `${name}="${text}"`)
    }
  }
  assert.equal(readSweepSetting({}, 'TARVIO_DECAY_AGE_DAYS'), 90)
})
