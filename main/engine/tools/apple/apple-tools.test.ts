/*
 * Tests how dates are read, how repeating events are laid out over a period, and the calendar and
 * reminder tools from argument to answer. The first two call plain functions. The last installs a
 * program called osascript that runs the real scripts in Node against a make-believe Application,
 * which writes what it was asked to create into a file that the test reads back. The expected
 * times hold for New York, where summer time begins on 8 March 2026.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestDevice } from '../tools-fixture.ts'
import { createCalendarTools } from './calendar-tools.ts'
import { readCalendarDate } from './local-date.ts'
import { createReminderTools } from './reminder-tools.ts'
import { occurrencesOf, type PrintedEvent } from './repeating-events.ts'

// Set before the tests make any date. In another zone the expected UTC times below would be wrong.
process.env.TZ = 'America/New_York'

/**
 * Properties are functions, as the scripts call them, and whose() answers something that can be
 * called for the events or asked for one property of them all. The 2,000 later events lie between
 * 100.1 and 300 days ahead, stored latest first, so a listing has to sort and cut them. Each run
 * adds one line to the .made file, an empty list when nothing was created.
 */
const MAC = `
const made = []
const day = (days) => new Date(Date.now() + days * 86_400_000)
const event = (title, startDate, recurrence = null) => {
  const values = { summary: title, startDate, endDate: startDate, location: null, description: null, recurrence, excludedDates: [] }
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [name, () => value]))
}
const stored = [
  ...Array.from({ length: 2_000 }, (_, index) => event('later ' + 'x'.repeat(90), day(300 - index / 10))),
  event('weekly', day(-13.9), 'FREQ=WEEKLY'),
  event('ended', day(-13.9), 'FREQ=WEEKLY;UNTIL=20200101T000000Z'),
  event('soon', day(2)),
]
const holds = (value, { _greaterThan, _lessThan, _contains }) =>
  _contains ? Boolean(value && value.includes(_contains)) : _lessThan ? value < _lessThan : value > _greaterThan
const whose = (events, { _and }) => {
  const found = events.filter((one) => _and.every((rule) => Object.entries(rule).every(([name, test]) => holds(one[name](), test))))
  const each = (name) => () => found.map((one) => one[name]())
  return Object.assign(() => found, { startDate: each('startDate'), recurrence: each('recurrence') })
}
const calendar = (name, isWritable) => ({
  name: () => name,
  writable: () => isWritable,
  events: { push: (event) => made.push([name, event]), whose: (rules) => whose(isWritable ? stored : [], rules) },
})
const due = { name: 'Milk', dueDate: new Date('2026-03-08T15:00Z'), completed: false, body: null, priority: 0 }
const milk = Object.fromEntries(Object.entries(due).map(([name, value]) => [name, () => [value]]))
const app = {
  lists: Object.assign([{ reminders: milk }], { name: () => ['Groceries'] }),
  calendars: () => [calendar('Birthdays', false), calendar('Home', true)],
  defaultList: () => ({ reminders: { push: (reminder) => made.push(reminder) } }),
  Event: (event) => event,
  Reminder: (reminder) => reminder,
}
globalThis.Application = () => app
const printed = (0, eval)(process.argv[2])
require('node:fs').appendFileSync(__filename + '.made', JSON.stringify(made) + '\\n')
console.log(printed)
`

test('a date is read in the time of the user, and only when it is one', () => {
  const at = (text: string) => readCalendarDate(text).at.toISOString()
  // Midnight in New York is 04:00 UTC in summer time. The zone written in the third example
  // overrides that: 09:30 at +02:00 is 07:30 UTC.
  assert.equal(at('2026-03-25'), '2026-03-25T04:00:00.000Z')
  assert.equal(at('2026-03-25 9:30'), '2026-03-25T13:30:00.000Z')
  assert.equal(at('2026-03-25T09:30:00+02:00'), '2026-03-25T07:30:00.000Z')
  // Two of these have the right form but are no real time: 30 February would roll over to 2 March,
  // and 25:00 to one o'clock on the next day.
  for (const text of ['March 25', '2026-02-30', '2026-03-25 25:00', 'tomorrow 5pm', '']) {
    assert.throws(() => readCalendarDate(text), { message: `Invalid date: ${text}` })
  }
})

test('a weekly meeting stays at nine when summer time begins, and leaves out the weeks that were cancelled', () => {
  const meeting = {
    start: '2026-01-05T14:00:00.000Z',
    end: '2026-01-05T15:00:00.000Z',
    recurrence: 'FREQ=WEEKLY;INTERVAL=1',
    excluded: ['2026-03-09T13:00:00.000Z'],
  } as PrintedEvent
  // The Mondays in this period are 2, 9 and 16 March, and the 9th is excluded. Nine o'clock is
  // 14:00 UTC on the 2nd and 13:00 on the 16th.
  const found = occurrencesOf(meeting, new Date(2026, 2, 1), new Date(2026, 2, 20))
  assert.deepEqual(
    found.map(({ start, end }) => [start, end]),
    [
      ['2026-03-02T14:00:00.000Z', '2026-03-02T15:00:00.000Z'],
      ['2026-03-16T13:00:00.000Z', '2026-03-16T14:00:00.000Z'],
    ],
  )
  // An UNTIL without a time includes its day: the meeting on the 10th is still there, the one on
  // the 11th is not.
  const untilTheTenth = { ...meeting, recurrence: 'FREQ=DAILY;UNTIL=20260310' }
  const last = occurrencesOf(untilTheTenth, new Date(2026, 2, 9), new Date(2026, 2, 20)).at(-1)
  assert.equal(last?.start, '2026-03-10T13:00:00.000Z')
  // A rule with a negative interval is not followed. The event comes back once, as it was stored.
  const backwards = { ...meeting, recurrence: 'FREQ=YEARLY;INTERVAL=-1' }
  assert.deepEqual(occurrencesOf(backwards, new Date(2026, 0, 1), new Date(2026, 2, 20)), [backwards])
  // Every second since 1901 is billions of steps. The answer has to be an empty list, not an
  // endless count.
  const endless = { ...meeting, start: '1901-01-05T14:00:00.000Z', recurrence: 'FREQ=SECONDLY' }
  assert.deepEqual(occurrencesOf(endless, new Date(2026, 2, 1), new Date(2026, 2, 20)), [])
})

test('appointments and reminders reach the applications of the Mac as values', async (t) => {
  const device = createTestDevice(t)
  const tools = { ...createCalendarTools(device), ...createReminderTools(device) }
  // Runs the scripts as the Mac does, with applications that write down what they are given.
  const standIn = join(device.homeFolder, 'mac.cjs')
  writeFileSync(standIn, MAC)
  // The fourth argument is the text of the script, which MAC evaluates.
  device.programs.install('osascript', `exec '${process.execPath}' '${standIn}' "$4"`)
  // Quotes, a line break, $(…) and backticks would be changed or executed if the title were pasted
  // into a script or a shell command. It has to come back letter for letter.
  const title = 'Lunch "with" Ann\n$(date)`$1`'
  const day = await tools.calendar_create_event({ title, date: '2026-03-08' })
  assert.deepEqual(day, { success: true, event: { title, date: '2026-03-08', allDay: true } })
  // The length arrives as text and still counts as 30 minutes.
  const timed = await tools.calendar_create_event({ title, date: '2026-03-08T15:00Z', duration_minutes: '30' })
  assert.deepEqual(timed, { success: true, event: { title, start: '2026-03-08 11:00', end: '2026-03-08 11:30' } })
  const reminder = await tools.set_reminder({ title, due_date: 'tomorrow 5pm' })
  assert.deepEqual(reminder, { error: 'Could not create reminder: Invalid date: tomorrow 5pm' })
  const set = await tools.set_reminder({ title, due_date: null })
  assert.deepEqual(set, { success: true, title, due: 'no due date' })
  // The list is called "Groceries": capitals do not matter.
  assert.deepEqual(await tools.list_reminders({ list_name: 'groceries' }), {
    reminders: [{ name: 'Milk', dueDate: '2026-03-08 11:00', completed: false, body: '', priority: 0 }],
  })
  const missing = { error: 'There is no list "Shopping".', lists: ['Groceries'] }
  assert.deepEqual(await tools.list_reminders({ list_name: 'Shopping' }), missing)
  // The first line belongs to the first run, which created the event for the whole day.
  const [event] = readFileSync(`${standIn}.made`, 'utf8').split('\n')
  // "Birthdays" comes first but cannot be written in, so the event lands in "Home". The day runs
  // from 05:00 to 04:00 UTC, 23 hours, because summer time begins on it.
  assert.partialDeepStrictEqual(JSON.parse(event!), [
    ['Home', { summary: title, startDate: '2026-03-08T05:00:00.000Z', endDate: '2026-03-09T04:00:00.000Z' }],
  ])
  const listed = await tools.calendar_list_events({ days: 365 })
  const { note, events } = listed as { note: string; events: { title: string }[] }
  assert.match(note, /There are later ones/)
  // The weekly series began 13.9 days ago, so it recurs 0.1 and 7.1 days from now, with "soon"
  // between them at 2 days. The series that ended in 2020 is absent.
  assert.deepEqual(
    events.slice(0, 3).map((event) => event.title.slice(0, 6)),
    ['weekly', 'soon', 'weekly'],
  )
  assert.equal(events.length, 20)
})
