/*
 * Drives `WakeWatch` with a mocked clock and timer, and calls its screen listener directly.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AppPages } from '../app-pages.ts'
import { WakeWatch } from './wake-watch.ts'

test('a clock that has moved on while the timer stood still means that the computer was asleep', (t) => {
  t.mock.timers.enable({ apis: ['setInterval', 'Date'] })
  const heard: unknown[] = []
  let tellScreenState = (_state: unknown) => {}
  const pages: Partial<AppPages> = {
    hear(_subject, run) {
      tellScreenState = run as typeof tellScreenState
      return () => {}
    },
    onLoaded: () => () => {},
  }
  const watch = new WakeWatch(pages as AppPages)
  watch.onWake((...event) => heard.push(event))

  for (let second = 0; second < 60; second++) t.mock.timers.tick(1_000)
  assert.deepEqual(heard, [])
  // Moves the clock by an hour without running the timer. The next check comes one second later
  // and sees 3,600,000 + 1,000 ms; the four after it see 1,000 each and stay silent.
  t.mock.timers.setTime(Date.now() + 3_600_000)
  for (let second = 0; second < 5; second++) t.mock.timers.tick(1_000)
  assert.deepEqual(heard, [['resume', 3_601_000]])

  // Only the fourth state counts, the first 'unlocked' that follows a 'locked'.
  for (const state of ['unlocked', 'locked', 'locked', 'unlocked', 'unlocked']) tellScreenState(state)
  assert.deepEqual(heard.slice(1), [['unlock-screen', 0]])
  watch.close()
})
