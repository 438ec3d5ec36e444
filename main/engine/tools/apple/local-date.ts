/** The dates that a model writes for the user's calendar: in the user's own time, unless they name a zone. */

const FORM = /^(\d{4})-(\d{2})-(\d{2})(?:[T ](\d{1,2}):(\d{2})(?::(\d{2})(?:\.\d+)?)?\s*(Z|[+-]\d{2}:?\d{2})?)?$/i

export type CalendarDate = { at: Date /** Without a time. */; isDay: boolean }

/** Rejects with a sentence for the model. `Date` would take "March 25" for a day in 2001, and 30 February for one in March. */
export function readCalendarDate(text: string): CalendarDate {
  const [, year, month, day, hours, minutes = '0', seconds = '0', zone] = FORM.exec(text.trim()) ?? []
  const parts = [year, month, day, hours ?? '0', minutes, seconds].map(Number) as DateParts
  const written = new Date(Date.UTC(parts[0], parts[1] - 1, ...tail(parts)))
  const isReal =
    year !== undefined &&
    [written.getUTCMonth() + 1, written.getUTCDate(), written.getUTCHours(), written.getUTCMinutes()].every(
      (part, index) => part === parts[index + 1],
    )
  if (!isReal) throw new Error(`Invalid date: ${text}`)
  if (zone) return { at: new Date(written.getTime() - offsetOf(zone)), isDay: false }
  return { at: new Date(parts[0], parts[1] - 1, ...tail(parts)), isDay: hours === undefined }
}

type DateParts = [number, number, number, number, number, number]
const tail = ([, , ...rest]: DateParts) => rest

function offsetOf(zone: string): number {
  if (zone.toUpperCase() === 'Z') return 0
  const [, sign, hours, minutes] = /([+-])(\d{2}):?(\d{2})/.exec(zone)!
  return (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * 60_000
}

/** On the day on which summer time begins or ends, this is not 24 hours away. */
export function nextMidnight(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1)
}
