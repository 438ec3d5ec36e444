/*
 * Tests timers without waiting, with setTimeout and Date.now both replaced. The two move apart on
 * purpose: a tick lets timers run while the clock stands still, and adding to `now` moves the
 * clock while the timers stand still, as in sleep.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FakeDesktopShell } from '../../../test/fakes/desktop-shell.ts'
import { createTimerTool } from './timer-tool.ts'

const MINUTE_MS = 60_000
const MAX_WAIT_MS = 30_000
/**
 * The answers hold the minutes as the tool understood them: "soon" is no number and becomes 1, "5
 * minutes" is read as 5, and 0.01 is raised to the least value, 0.1.
 */
const timers = [
  { minutes: 0.5, label: 'Tea', answer: { minutes: 0.5, label: 'Tea' }, ringsAfter: 0.5 },
  { minutes: 'soon', answer: { minutes: 1, label: 'Timer' }, ringsAfter: 1 },
  { minutes: '5 minutes', answer: { minutes: 5 }, ringsAfter: 5 },
  { minutes: 0.01, answer: { minutes: 0.1 }, ringsAfter: 0.1 },
  { minutes: 1_440, answer: { minutes: 1_440 }, ringsAfter: 1_440 },
]

test('a timer rings when its time is up, also after a day, after the computer has slept, and whatever the clock says', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  let now = 0
  t.mock.method(Date, 'now', () => now)
  const { system } = new FakeDesktopShell()
  let account = 'ada'
  const told: string[] = []
  const { set_timer } = createTimerTool({
    notify: (options) => system.notify(options),
    tellOutside: async ({ threadKey }, text) => {
      told.push(`${threadKey}: ${text}`)
      return { ok: true }
    },
    getAccountId: () => account,
    log: () => {},
  })
  for (const { answer, ringsAfter, ...args } of timers) {
    assert.partialDeepStrictEqual(await set_timer(args), { success: true, ...answer })
    const shown = system.notifications.length
    // Goes to one millisecond before the end, 29,999 for half a minute, where nothing may have
    // rung yet; the single tick after it must ring. The steps match the waits of at most thirty
    // seconds that a timer is made of.
    let left = ringsAfter * MINUTE_MS - 1
    for (; left > MAX_WAIT_MS; left -= MAX_WAIT_MS) t.mock.timers.tick(MAX_WAIT_MS)
    t.mock.timers.tick(left)
    assert.equal(system.notifications.length, shown)
    t.mock.timers.tick(1)
    assert.equal(system.notifications.at(-1)?.body, `${answer.minutes} minute timer is up!`)
  }
  // parseFloat does read this word as a number, but it gives no valid date, so the timer is
  // refused.
  assert.partialDeepStrictEqual(await set_timer({ minutes: 'Infinity' }), { success: false })

  const externalContext = { connector: 'telegram', accountId: 'default', threadKey: '7' } as const
  await set_timer({ minutes: 60, label: 'Bread' }, { externalContext })
  now += 60 * MINUTE_MS // the computer sleeps
  // The first wait ends after thirty seconds, sees that the clock is an hour further, and rings at
  // once instead of waiting for the other 59 and a half minutes.
  t.mock.timers.tick(MAX_WAIT_MS)
  assert.equal(system.notifications.at(-1)?.title, 'Bread')
  assert.deepEqual(told, ['7: Bread: 60 minute timer is up!'])

  const shown = system.notifications.length
  await set_timer({ minutes: 1, label: 'Call the lawyer' })
  // The account changes before the minute is over, so the label must not be shown to the new one.
  account = 'bob'
  t.mock.timers.tick(MINUTE_MS)
  assert.equal(system.notifications.length, shown)
})
