/** Google Classroom says in UTC when work is due; the user thinks in the days of the own clock. */
import { isNumber, isRecord } from '../../../window-bridge/shapes.ts'
import { toLocalDay } from '../../local-day.ts'
import { readText, type ToolArguments } from './tool-arguments.ts'

/** From Monday to Sunday of this week, unless both days are given and in order. */
export function readRange(args: ToolArguments, today: Date): { startDate: string; endDate: string } {
  const startDate = readText(args.startDate)
  const endDate = readText(args.endDate)
  if (isCalendarDay(startDate) && isCalendarDay(endDate) && startDate <= endDate) return { startDate, endDate }
  const daysSinceMonday = (today.getDay() + 6) % 7
  const dayOfWeek = (day: number) => {
    const date = new Date(today.getFullYear(), today.getMonth(), today.getDate() - daysSinceMonday + day)
    return toLocalDay(date)
  }
  return { startDate: dayOfWeek(0), endDate: dayOfWeek(6) }
}

/** A day without a time is the same everywhere. */
export function classroomDue(item: Record<string, unknown>): { dueDate: string | null; dueTime: string | null } {
  const { dueDate: date, dueTime: time } = item
  if (!isRecord(date)) return { dueDate: null, dueTime: null }
  const { year, month, day } = date
  if (!isNumber(year) || !isNumber(month) || !isNumber(day)) return { dueDate: null, dueTime: null }
  const dueDate = `${pad(year, 4)}-${pad(month)}-${pad(day)}`
  if (!isCalendarDay(dueDate)) return { dueDate: null, dueTime: null }
  // Google leaves out what is 0.
  const { hours = 0, minutes = 0 } = isRecord(time) ? time : { hours: null }
  if (!isNumber(hours) || !isNumber(minutes)) return { dueDate, dueTime: null }
  const due = new Date(Date.UTC(year, month - 1, day, hours, minutes))
  return { dueDate: toLocalDay(due), dueTime: `${pad(due.getHours())}:${pad(due.getMinutes())}` }
}

function isCalendarDay(text: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return false
  const day = new Date(`${text}T00:00:00Z`)
  return !Number.isNaN(day.getTime()) && day.toISOString().startsWith(text)
}

function pad(value: number, length = 2): string {
  return String(value).padStart(length, '0')
}
