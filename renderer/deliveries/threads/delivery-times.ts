/** When deliveries came, always in English. */
import { isTime } from '../../../window-bridge/shapes.ts'
import { createTimeFormat } from '../../time-format.ts'

const time = { hour: 'numeric', minute: '2-digit' } as const
const day = { month: 'short', day: 'numeric' } as const
const formatTimeOfDay = createTimeFormat(time)
const formatDayOfYear = createTimeFormat(day)
const formatDate = createTimeFormat({ ...day, year: 'numeric' })
const formatDateAndTime = createTimeFormat({ ...day, year: 'numeric', ...time })

/** As short as it is clear. */
export function formatDeliveryTimestamp(timestamp: number, now = new Date()): string {
  // What fails this check becomes an empty string, so no formatter ever gets it.
  if (!isTime(timestamp)) return ''
  const then = new Date(timestamp)
  // Calendar days are compared in local time, not spans of 24 hours: a delivery of 23:50 seen at
  // 00:10 already shows its day.
  if (then.toDateString() === now.toDateString()) return formatTimeOfDay(then)
  // The year is added only when it differs from that of `now`.
  return (then.getFullYear() === now.getFullYear() ? formatDayOfYear : formatDate)(then)
}

export const formatFullTime = (timestamp: number) => (isTime(timestamp) ? formatDateAndTime(timestamp) : '')
