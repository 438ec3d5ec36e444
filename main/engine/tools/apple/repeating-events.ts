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
  if (!event.recurrence) return start > from && start < to ? [event] : []
  const length = Date.parse(event.end) - start.getTime()
  const excluded = new Set((event.excluded ?? []).map((date) => Date.parse(date)))
  return startsOf(event.recurrence, start, from, to)
    .filter((date) => !excluded.has(date.getTime()))
    .map((date) => ({
      ...event,
      start: date.toISOString(),
      end: new Date(date.getTime() + length).toISOString(),
    }))
}

/**
 * The library counts in UTC. Given the local time as if it were that, a meeting stays at nine when summer time begins. An
 * invitation may come from anybody: a rule that repeats within a day could keep it counting for hours.
 */
function startsOf(recurrence: string, start: Date, from: Date, to: Date): Date[] {
  try {
    const { byhour, byminute, bysecond, ...options } = RRule.parseString(recurrence.replace(/^RRULE:/, ''))
    if (options.freq === undefined || options.freq > RRule.DAILY) return []
    const until = options.until && asIfUtc(options.until)
    const rule = new RRule({ ...options, ...(until && { until }), dtstart: asIfUtc(start) })
    return rule.between(asIfUtc(from), asIfUtc(to)).map(fromUtc)
  } catch {
    return []
  }
}

function asIfUtc(date: Date): Date {
  return new Date(
    Date.UTC(
      date.getFullYear(),
      date.getMonth(),
      date.getDate(),
      date.getHours(),
      date.getMinutes(),
      date.getSeconds(),
    ),
  )
}

function fromUtc(date: Date): Date {
  return new Date(
    date.getUTCFullYear(),
    date.getUTCMonth(),
    date.getUTCDate(),
    date.getUTCHours(),
    date.getUTCMinutes(),
    date.getUTCSeconds(),
  )
}
