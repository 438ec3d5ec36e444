/*
 * Turns the answer of `listedPages` into one line of text and compares it with each row's expected
 * line.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listedPages } from './listed-pages.ts'

const rows = [
  { page: 5, of: 10, shown: '1 … 4 5 6 … 10' },
  { page: 1, of: 10, shown: '1 2 … 10' },
  { page: 10, of: 10, shown: '1 … 9 10' },
  { page: 3, of: 4, shown: '1 2 3 4' },
  { page: 1, of: 2, shown: '1 2' },
]

for (const { page, of, shown } of rows) {
  test(`on page ${page} of ${of}, these can be reached: ${shown}`, () => {
    // A gap is written with the number after it: 4 right after 1 becomes "… 4".
    const texts = listedPages(page, of).map(({ number, follows }) => (follows ? `${number}` : `… ${number}`))
    assert.equal(texts.join(' '), shown)
  })
}
