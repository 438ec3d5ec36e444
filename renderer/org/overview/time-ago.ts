/*
 * Words the age of a timestamp against the caller's `now`: 90 seconds read '1m ago', 26 hours '1d
 * ago', and from seven days on the date stands instead.
 */
import { createTimeFormat } from '../../time-format.ts'

const formatDay = createTimeFormat({ month: 'short', day: 'numeric' })

export function timeAgoCompact(timestamp: number, now: number): string {
  // A timestamp ahead of `now` counts as age 0, 'just now'.
  const seconds = Math.floor(Math.max(0, now - timestamp) / 1_000)
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  if (seconds < 5) return 'just now'
  if (minutes < 1) return `${seconds}s ago`
  if (hours < 1) return `${minutes}m ago`
  if (days < 1) return `${hours}h ago`
  return days < 7 ? `${days}d ago` : formatDay(timestamp)
}
