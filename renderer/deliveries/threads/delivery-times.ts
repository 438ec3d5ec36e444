/** When deliveries came, always in English. */
import { isTime } from '../../../window-bridge/shapes.ts'

const time = { hour: 'numeric', minute: '2-digit' } as const
const day = { month: 'short', day: 'numeric' } as const
const timeOfDay = new Intl.DateTimeFormat('en-US', time)
const dayOfYear = new Intl.DateTimeFormat('en-US', day)
const date = new Intl.DateTimeFormat('en-US', { ...day, year: 'numeric' })
const dateAndTime = new Intl.DateTimeFormat('en-US', { ...day, year: 'numeric', ...time })

/** As short as it is clear. */
export function formatDeliveryTimestamp(timestamp: number, now = new Date()): string {
  if (!isTime(timestamp)) return ''
  const then = new Date(timestamp)
  if (then.toDateString() === now.toDateString()) return timeOfDay.format(then)
  return (then.getFullYear() === now.getFullYear() ? dayOfYear : date).format(then)
}

export const formatFullTime = (timestamp: number) => (isTime(timestamp) ? dateAndTime.format(timestamp) : '')
