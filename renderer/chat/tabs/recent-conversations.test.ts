/*
 * Checks the texts of the history menu at their limits: ages, tab titles and folder names.
 */
import assert from 'node:assert/strict'
import { mock, test } from 'node:test'
import { formatTimeAgo } from './format-time-ago.ts'
import { folderName, resumedTitle } from './recent-conversations.ts'

const SECOND = 1_000
const HOUR = 3_600 * SECOND
/**
 * Pairs lie one second apart around each change of unit. The negative age is five minutes in the
 * future.
 */
const ages = [
  { age: -300 * SECOND, text: 'just now' },
  { age: 59 * SECOND, text: 'just now' },
  { age: HOUR - SECOND, text: '59m ago' },
  { age: HOUR, text: '1h ago' },
  { age: 24 * HOUR - SECOND, text: '23h ago' },
  { age: 24 * HOUR, text: '1d ago' },
  { age: 7 * 24 * HOUR - SECOND, text: '6d ago' },
  { age: 7 * 24 * HOUR, text: 'Mar 5' },
]
test('conversations tell how long ago they were', (t) => {
  // Months count from 0, so this is noon on 12 March, and seven days earlier is 5 March. Noon
  // leaves room for a clock change without moving the day.
  mock.timers.enable({ apis: ['Date'], now: new Date(2027, 2, 12, 12) })
  t.after(() => mock.timers.reset())
  for (const { age, text } of ages) assert.equal(formatTimeAgo(new Date(Date.now() - age).toISOString()), text)
})

/**
 * 30 characters still fit. With 31, the title keeps 27 and gets three dots, which makes 30 again.
 */
const titles = [
  { title: 'x'.repeat(30), folder: 'site', tab: 'x'.repeat(30) },
  { title: 'x'.repeat(31), folder: 'site', tab: `${'x'.repeat(27)}...` },
  { title: null, folder: 'site', tab: 'site' },
  { title: null, folder: null, tab: 'Resumed' },
]
for (const { title, folder, tab } of titles) {
  test(`a conversation titled ${title?.length ?? 'nothing'} opens as "${tab}"`, () => {
    assert.equal(resumedTitle(title, folder), tab)
  })
}

test('a project is named by its folder', () => {
  assert.deepEqual(['/home/ada/site/', '~', '/'].map(folderName), ['site', '~', null])
})
