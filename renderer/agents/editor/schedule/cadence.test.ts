/*
 * Checks the schedule helpers together: the way from cron text to a builder and back, the defaults
 * of the menu, the next run, the wording, and the number of runs that a budget covers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { affordableRuns } from './affordable-runs.ts'
import { CADENCE_OPTIONS, cronFromBuilder, cronToBuilder, defaultBuilderForKind, nextRunText } from './cadence.ts'
import { scheduleInWords } from './schedule-words.ts'

/**
 * `written` is given where the way back changes the text. Numbers lose leading zeros, blanks at
 * the ends go, and a day that is no number, such as MON, is dropped. Between two commas stands an
 * empty text, which `Number` turns into 0. Out-of-range values like 99 pass unchanged.
 */
const schedules = [
  { text: '* * * * *', builder: { kind: 'every-minute' } },
  { text: '*/5 * * * *', builder: { kind: 'every-n-minutes', n: 5 } },
  { text: '0 * * * *', builder: { kind: 'hourly' } },
  { text: '0 */1 * * *', builder: { kind: 'every-n-hours', n: 1 } },
  { text: '0 09 * * *', builder: { kind: 'daily', hour: 9, minute: 0 }, written: '0 9 * * *' },
  { text: '99 99 * * *', builder: { kind: 'daily', hour: 99, minute: 99 } },
  { text: '0 9 * * 7', builder: { kind: 'weekly', daysOfWeek: [7], hour: 9, minute: 0 } },
  {
    text: ' 0 9 * * 1,MON ',
    builder: { kind: 'weekly', daysOfWeek: [1], hour: 9, minute: 0 },
    written: '0 9 * * 1',
  },
  {
    text: '0 9 * * 1,,2',
    builder: { kind: 'weekly', daysOfWeek: [1, 0, 2], hour: 9, minute: 0 },
    written: '0 9 * * 1,0,2',
  },
  { text: '0 9 15 * *', builder: { kind: 'monthly', dayOfMonth: 15, hour: 9, minute: 0 } },
]
/**
 * Each of these misses a form narrowly. The doubled blank fails the exact comparison with the
 * hourly text, and its hour `*` is neither a step nor digits. `1-5` is no number, so no weekday is
 * left.
 */
const own = ['', '0  * * * *', '*/0 * * * *', '*/x * * * *', '5 * * * *', '0 9 * * 1-5', '0 9 1,15 * *', '0 9 1 1 *']

test('a schedule is a choice where it has the form of one, and else the expression of the user', () => {
  for (const { text, builder, written = text } of schedules) {
    assert.deepEqual(cronToBuilder(text), builder)
    assert.equal(cronFromBuilder(cronToBuilder(text)), written)
  }
  for (const expression of own) assert.deepEqual(cronToBuilder(expression), { kind: 'custom', expression })
})

test('each choice begins with a schedule that it reads back, and an expression with the one before it', () => {
  const current = cronToBuilder('0 9 15 * *')
  // The last option is left out because a custom expression has no fixed default: it takes over
  // the cron text of the current builder, as checked after the loop.
  for (const { builder } of CADENCE_OPTIONS.slice(0, -1)) {
    const chosen = defaultBuilderForKind(builder.kind, current)
    assert.deepEqual(cronToBuilder(cronFromBuilder(chosen)), builder)
  }
  assert.equal(cronFromBuilder(defaultBuilderForKind('custom', current)), '0 9 15 * *')
})

test('an expression that never fires, or would each second, has no next run', () => {
  // In turn: a date that no year has, six fields instead of five, a word, and nothing at all.
  for (const wrong of ['0 9 31 2 *', '* * * * * *', 'daily', '']) assert.equal(nextRunText(wrong), null)
  assert.match(nextRunText('0 9 * * *')!, /9:00/)
})

test('a schedule reads as words', () => {
  const words = [
    '*/5 * * * *',
    '0 */4 * * *',
    '0 9 * * 1-5',
    '30 8 * * 0,2',
    '0 8 1 * *',
    '0 8 31 * *',
    '0 9 1 1 *',
  ].map(scheduleInWords)
  // Some runtimes put a narrow no-break space before AM, so it is replaced by a plain one before
  // the comparison.
  assert.deepEqual(
    words.map((text) => text.replace(/\s(AM)/, ' $1')),
    [
      'every 5 minutes',
      'every 4 hours',
      'Monday to Friday at 9:00 AM',
      'Sunday, Tuesday at 8:30 AM',
      'on day 1 of each month at 8:00 AM',
      'on day 31 of each month that has it at 8:00 AM',
      'by the schedule 0 9 1 1 *',
    ],
  )
})

test('an agent whose budget ends before its schedule does says so', () => {
  const runsOf = (schedule: string, tokenBudget: number) =>
    affordableRuns({ schedule, tokenBudget, adapterType: 'openai_inprocess' })
  // At 30,000 tokens a run, 20,000 cover none, which is raised to 1, against 48 starts a day.
  // 90,000 cover 3 of 4 starts, so 3 is returned. 120,000 cover all 4, and the answer is null.
  const agents = [runsOf('*/30 * * * *', 20_000), runsOf('0 */6 * * *', 90_000), runsOf('0 */6 * * *', 120_000)]
  // A yearly schedule has a single start within the day that is counted, so the loop ends there
  // and gives null.
  const withoutEnd = runsOf('0 9 1 1 *', 1e12)
  assert.deepEqual([...agents, runsOf('0 9 * * *', 20_000), withoutEnd], [1, 3, null, null, null])
})
