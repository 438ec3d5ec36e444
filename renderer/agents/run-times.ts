/** When agents ran and how long that is ago, as the list and the drawer say it. Times are the user's own. */
const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

type Time = number | null | undefined

const TIME_OF_DAY = { hour: 'numeric', minute: '2-digit' } as const
const DAY = { month: 'short', day: 'numeric' } as const

/** The older, the less exact. */
export function formatClockTime(time: Time, now = Date.now()): string {
  // Zero counts as no time here, like null and undefined.
  if (!time) return '—'
  // Spans of 24 hours, not calendar days: a run at 22:00 seen at 9:00 the next morning is 11 hours
  // old and still shows the time alone.
  const days = (now - time) / DAY_MS
  const date = new Date(time)
  if (days < 1) return date.toLocaleTimeString(undefined, TIME_OF_DAY)
  if (days < 7) return date.toLocaleString(undefined, { weekday: 'short', ...TIME_OF_DAY })
  return date.toLocaleDateString(undefined, days < 365 ? DAY : { ...DAY, year: 'numeric' })
}

export function formatDuration(milliseconds: number): string {
  // Written as a negation so that NaN gives the dash too, along with zero and negative spans.
  if (!(milliseconds > 0)) return '—'
  // At least one minute: 20 seconds round to 0 and become 1m. 125 minutes give 2h 5m, and 120 give
  // 2h, as parts of zero are dropped.
  const total = Math.max(1, Math.round(milliseconds / MINUTE_MS))
  const parts = [
    { count: Math.floor(total / 60), unit: 'h' },
    { count: total % 60, unit: 'm' },
  ]
  return parts
    .filter(({ count }) => count > 0)
    .map(({ count, unit }) => `${count}${unit}`)
    .join(' ')
}

export function timeAgo(time: Time, now = Date.now()): string {
  // A missing time counts as the present and gives 'now'.
  const minutes = minutesSince(time ?? now, now)
  if (minutes < 1) return 'now'
  if (minutes < 60) return `${minutes}m`
  // The unit is chosen by minutes before rounding, so 1410 minutes say 24h, not 1d.
  return minutes < 1440 ? `${Math.round(minutes / 60)}h` : `${Math.round(minutes / 1440)}d`
}

/** Each unit is made of the rounded one before it. */
export function formatAgeSince(time: Time, now = Date.now()): string {
  if (!time) return 'Unknown'
  const minutes = minutesSince(time, now)
  if (minutes < 1) return 'Just now'
  if (minutes < 60) return `${minutes} min`
  // 1410 minutes are 23.5 hours, rounded to 24, which is no longer under a day and so gives 1 day.
  const hours = Math.round(minutes / 60)
  if (hours < 24) return `${hours} hr`
  const days = Math.round(hours / 24)
  if (days < 30) return `${days} ${days === 1 ? 'day' : 'days'}`
  const months = Math.round(days / 30)
  return months < 12 ? `${months} mo` : `${Math.round(months / 12)} yr`
}

export function formatCreatedDate(time: Time): string {
  return time ? new Date(time).toLocaleDateString(undefined, { ...DAY, year: 'numeric' }) : 'Unknown'
}

export function formatCreatedAt(time: Time): string {
  return time ? new Date(time).toLocaleString(undefined, { ...DAY, year: 'numeric', ...TIME_OF_DAY }) : 'Unknown'
}

/**
 * Rounds to the nearest minute, so 29 seconds are 0 and 90 are 2. A time in the future counts as 0
 * minutes ago.
 */
function minutesSince(time: number, now: number): number {
  return Math.max(0, Math.round((now - time) / MINUTE_MS))
}
