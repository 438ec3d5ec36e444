import { createRequire } from 'node:module'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'

/** Its names can't be imported from a module. */
const { RRule } = createRequire(import.meta.url)('rrule') as typeof import('rrule')

/** As the calendar prints it. `recurrence` is an iCalendar rule, and its first event may be long past. */
export type PrintedEvent = {
  calendar: string
  title: string
  start: string
  end: string
  location: string
  notes: string
  recurrence: string
  excluded: string[]
}

export function isPrintedEvent(event: unknown): event is PrintedEvent {
  return isRecord(event) && isText(event.start) && isText(event.end) && !Number.isNaN(Date.parse(event.start))
}

/** What of an event lies between two moments: a weekly meeting counts each time. */
export function occurrencesOf(event: PrintedEvent, from: Date, to: Date): PrintedEvent[] {
  const start = new Date(event.start)
  const starts = event.recurrence ? startsOf(event.recurrence, start, from, to) : null
  if (!starts) return start > from && start < to ? [event] : []
  const length = Date.parse(event.end) - start.getTime()
  const excluded = new Set((event.excluded ?? []).map((date) => Date.parse(date)))
  return starts
    .filter((date) => !excluded.has(date.getTime()))
    .map((date) => ({
      ...event,
      start: date.toISOString(),
      end: new Date(date.getTime() + length).toISOString(),
    }))
}

/**
 * null for a rule that can't be followed. An invitation may come from anybody: a rule that repeats within a day, goes backwards
 * or began in Roman times could keep the library counting for hours.
 */
function startsOf(recurrence: string, start: Date, from: Date, to: Date): Date[] | null {
  try {
    const {
      byhour,
      byminute,
      bysecond,
      until: end,
      ...options
    } = RRule.parseString(recurrence.replace(/^RRULE:|;$/g, ''))
    const { freq, interval = 1 } = options
    const isUsual = freq !== undefined && freq <= RRule.DAILY && Number.isInteger(interval) && interval > 0
    if (!isUsual || start.getFullYear() < MIN_YEAR) return null
    const until = end && toCounted(/UNTIL=\d{8}(;|$)/.test(recurrence) ? endOfDay(end) : end)
    const rule = new RRule({ ...options, ...(until && { until }), dtstart: toCounted(start) })
    return rule.between(toCounted(from), toCounted(to)).map(fromCounted)
  } catch {
    return null
  }
}

const MIN_YEAR = 1_900
/** Dates repeat every 400 years. The library looks up to the year 9999 for a 30 February, which takes seconds from today. */
const YEARS_AHEAD = 7_600

/** The library counts in UTC. Given the local time as if it were that, a meeting stays at nine when summer time begins. */
function toCounted(date: Date): Date {
  return new Date(
    Date.UTC(
      date.getFullYear() + YEARS_AHEAD,
      date.getMonth(),
      date.getDate(),
      date.getHours(),
      date.getMinutes(),
      date.getSeconds(),
    ),
  )
}

function fromCounted(date: Date): Date {
  return new Date(
    date.getUTCFullYear() - YEARS_AHEAD,
    date.getUTCMonth(),
    date.getUTCDate(),
    date.getUTCHours(),
    date.getUTCMinutes(),
    date.getUTCSeconds(),
  )
}

/** A series that ends with a day, not at a time, still takes place on it. */
function endOfDay(day: Date): Date {
  return new Date(day.getUTCFullYear(), day.getUTCMonth(), day.getUTCDate(), 23, 59, 59)
}
