/*
 * Checks `toPlainData` with one mixed record. The strict comparison tells a missing field from an
 * undefined one, so `none` and `close` must be gone altogether, not merely empty.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toPlainData } from './plain-data.ts'

test('records cross without undefined fields and functions; lists keep their places and bytes stay bytes', () => {
  const bytes = Buffer.from('picture')
  const record = { id: 1, none: undefined, close() {}, at: new Date(0), bytes, list: [undefined, { none: undefined }] }
  assert.deepStrictEqual(toPlainData(record), {
    id: 1,
    at: '1970-01-01T00:00:00.000Z',
    bytes,
    list: [undefined, {}],
  })
  assert.equal(toPlainData(undefined), undefined)
})
