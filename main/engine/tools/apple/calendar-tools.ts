/*
 * Lists and creates events in the Mac's Calendar by running scripts inside that application.
 * Values reach a script as the object `given`, not as part of its text, and a script prints its
 * result as JSON. Listing fetches single events and running series, spreads the series over the
 * period with occurrencesOf, and only then sorts, cuts and turns times into local ones. Creating
 * reads the date first, so a wrong one stops it before Calendar is asked. A failed script or a
 * wrong date comes back as an error field.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { toLocalDay, toLocalTime } from '../../../local-day.ts'
import { positiveNumberOf, textOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import { nextMidnight, readCalendarDate } from './local-date.ts'
import { isPrintedEvent, occurrencesOf } from './repeating-events.ts'
import { runScript, type ScriptRunner } from './run-script.ts'

const LIST_TIMEOUT_MS = 8_000
const CREATE_TIMEOUT_MS = 5_000
const DAY_MS = 86_400_000
/**
 * The script returns up to twice as many single events, so that the tool can notice that there are
 * later ones.
 */
const MAX_EVENTS = 20
const MAX_MESSAGE_LENGTH = 100
const NO_ACCESS =
  'Calendar access denied. Go to System Settings → Privacy & Security → Calendars and enable access for Script Editor (or Terminal). Then try again.'

/**
 * Those that begin in the time asked for, and the series that began earlier and go on. The application takes its time for each
 * question, so only the first of a full year are asked about.
 */
const LIST_EVENTS = `
const from = new Date(given.from), to = new Date(given.to)
const soon = [], series = []
for (const calendar of Application('Calendar').calendars()) {
  const name = calendar.name()
  const beginning = calendar.events.whose({ _and: [{ startDate: { _greaterThan: from } }, { startDate: { _lessThan: to } }] })
  const starts = beginning.startDate()
  beginning().forEach((event, index) => soon.push({ name, event, start: starts[index] }))
  const repeated = calendar.events.whose({ _and: [{ startDate: { _lessThan: from } }, { recurrence: { _contains: 'FREQ' } }] })
  const rules = repeated.recurrence()
  const isOver = (rule) => (/UNTIL=(\\d{8})/.exec(rule) || [])[1] < given.yesterday
  repeated().forEach((event, index) => isOver(rules[index]) || series.push({ name, event }))
}
const first = soon.sort((one, other) => one.start - other.start).slice(0, ${2 * MAX_EVENTS})
JSON.stringify([...first, ...series].map(({ name, event }) => ({
  calendar: name,
  title: event.summary(),
  start: event.startDate(),
  end: event.endDate(),
  location: event.location() || '',
  notes: (event.description() || '').slice(0, 100),
  recurrence: event.recurrence() || '',
  excluded: event.excludedDates() || [],
})))`

/** The first calendar may be one of birthdays, in which nobody can write. */
const CREATE_EVENT = `
const app = Application('Calendar')
const calendar = app.calendars().find((one) => one.writable())
if (!calendar) throw new Error('There is no calendar to write in')
const { title, location, notes, isDay } = given
calendar.events.push(app.Event({
  summary: title,
  startDate: new Date(given.start),
  endDate: new Date(given.end),
  alldayEvent: isDay,
  location,
  description: notes,
}))
JSON.stringify(true)`

export function createCalendarTools({ programs }: { programs: ScriptRunner }) {
  return {
    async calendar_list_events(args) {
      const days = positiveNumberOf(args['days'], 7)
      const from = new Date()
      // Counts in spans of 24 hours from this moment, not in calendar days.
      const to = new Date(from.getTime() + days * DAY_MS)
      try {
        // Eight digits such as 20260310, which the script compares as text with the start of
        // UNTIL. Taking yesterday leaves a day of slack, since UNTIL may be in UTC and the local
        // date may differ. occurrencesOf makes the exact cut.
        const yesterday = toLocalDay(new Date(from.getTime() - DAY_MS)).replaceAll('-', '')
        const printed = await runScript(programs, LIST_EVENTS, { from, to, yesterday }, LIST_TIMEOUT_MS)
        // One event can become none, one or many, so sorting has to follow the expansion. Times
        // are still text in UTC here, which sorts in order of time. They become local only
        // afterwards.
        const events = (Array.isArray(printed) ? printed.filter(isPrintedEvent) : [])
          .flatMap((event) => occurrencesOf(event, from, to))
          .sort((one, other) => (one.start < other.start ? -1 : 1))
          .map(({ recurrence, excluded, start, end, ...event }) => ({
            ...event,
            start: toLocalTime(new Date(start)),
            end: toLocalTime(new Date(end)),
          }))
        // Or the days behind them would look free.
        const note = events.length > MAX_EVENTS && `Only the first ${MAX_EVENTS} are listed. There are later ones.`
        // The number of days is repeated so that the model sees which period was used when it gave
        // none.
        return { ...(note && { note }), events: events.slice(0, MAX_EVENTS), days }
      } catch {
        return { error: NO_ACCESS }
      }
    },

    async calendar_create_event(args) {
      const title = textOf(args['title'])
      try {
        const { at, isDay: hasNoTime } = readCalendarDate(textOf(args['date']))
        // A date without a time means the whole day, whatever all_day says.
        const isDay = hasNoTime || Boolean(args['all_day'])
        // With all_day, "2026-03-08T15:00Z" is cut back to local midnight on the 8th.
        const start = isDay ? new Date(at.getFullYear(), at.getMonth(), at.getDate()) : at
        const minutes = positiveNumberOf(args['duration_minutes'], 60)
        // Adding 24 hours would miss midnight on a day when the clocks change. A timed event lasts
        // 60 minutes unless told otherwise.
        const end = isDay ? nextMidnight(start) : new Date(start.getTime() + minutes * 60_000)
        const texts = { title, location: textOf(args['location']), notes: textOf(args['notes']) }
        await runScript(programs, CREATE_EVENT, { ...texts, start, end, isDay }, CREATE_TIMEOUT_MS)
        // For a whole day only the date is told: its end is midnight of the next day and could be
        // read as a second day.
        const times = isDay
          ? { date: toLocalDay(start), allDay: true }
          : { start: toLocalTime(start), end: toLocalTime(end) }
        return { success: true, event: { title, ...times } }
      } catch (error) {
        return { error: `Could not create event: ${errorMessage(error).slice(0, MAX_MESSAGE_LENGTH)}` }
      }
    },
  } satisfies ToolExecutors
}
