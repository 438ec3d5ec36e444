/*
 * Puts written arguments through `readMeantArguments` with one schema for all cases, and compares
 * the result with what was meant.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readMeantArguments } from './meant-arguments.ts'

/**
 * Null is allowed in three ways here: as a branch of `anyOf`, in a list of types and by
 * `nullable`. `open` has no type, so its values pass unchanged.
 */
const properties = {
  text: { type: 'string' },
  flag: { type: 'boolean' },
  count: { type: 'number' },
  whole: { type: 'integer' },
  list: { type: 'array', items: { type: 'string' } },
  record: { type: 'object' },
  clearable: { anyOf: [{ type: 'string' }, { type: 'null' }] },
  several: { type: ['array', 'null'] },
  nullable: { type: 'string', nullable: true },
  open: {},
  either: { type: ['string', 'number'] },
  channel_id: { type: 'string' },
  choice: { type: 'string', enum: ['support', 'stand_aside'] },
}

/**
 * Null in second place means that the arguments must come back as written. So 'a' becomes a list
 * of one, but 'a, b' stays text because of its comma, and '1234567890123456789' stays text because
 * a number would lose digits.
 */
const cases: [written: object, meant: object][] = [
  [
    { flag: 'False', count: '2.5', whole: ' 30 ', list: '["a","b"]', record: '{"a":1}', several: '[]' },
    { flag: false, count: 2.5, whole: 30, list: ['a', 'b'], record: { a: 1 }, several: [] },
  ],
  [
    { text: null, flag: null, list: '', clearable: null, nullable: null, open: null },
    { clearable: null, nullable: null, open: null },
  ],
  [
    { channelId: 'a', Choice: 'STAND ASIDE' },
    { channel_id: 'a', choice: 'stand_aside' },
  ],
  [{ channelId: 'a', channel_id: 'b', choice: 'against' }, null!],
  [{ text: '', choice: '' }, { text: '' }],
  [
    { text: 62701, clearable: 5, either: 5 },
    { text: '62701', clearable: '5', either: 5 },
  ],
  [{ text: '["a"]', clearable: '5', open: 'true', other: 'true' }, null!],
  [{ list: 'a' }, { list: ['a'] }],
  [{ list: 'a, b', several: 'null' }, null!],
  [{ flag: 'maybe', count: '60s', whole: '1234567890123456789', record: '[1]' }, null!],
]

test('arguments are read as what they are meant to be', () => {
  for (const [written, meant] of cases) {
    // A copy is handed in, so that `written` still holds the original when it serves as the
    // expected value.
    assert.deepEqual(readMeantArguments({ ...written }, { type: 'object', properties }), meant ?? written)
  }
})
