/*
 * Tries the strict reading first and the loose ones after it: a cron expression as it stands, a
 * count of minutes or hours, a fixed phrase, then a day with an optional time. The text is trimmed
 * and lowercased beforehand, so the tables need lower case only.
 */
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'

const PHRASES: Record<string, string> = {
  'every minute': '* * * * *',
  hourly: '0 * * * *',
  'every hour': '0 * * * *',
  weekly: '0 9 * * 1',
  'every week': '0 9 * * 1',
  monthly: '0 9 1 * *',
  'every month': '0 9 1 * *',
}

/** Such as "every day", "weekdays at 8:30" and "Mondays at 5 pm". */
const DAY_AND_TIME = /^(?:every\s+)?([a-z]+?)s?(?:\s+at\s+(\d{1,2})(?::(\d\d))?\s*(am|pm)?)?$/
/**
 * Keys are singular because the pattern splits off a final s: "mondays" is looked up as "monday".
 */
const DAYS: Record<string, string> = {
  day: '*',
  daily: '*',
  weekday: '1-5',
  weekend: '0,6',
  sunday: '0',
  monday: '1',
  tuesday: '2',
  wednesday: '3',
  thursday: '4',
  friday: '5',
  saturday: '6',
}

export function describeUnknownSchedule(schedule: string): string {
  return `Schedule "${schedule}" is not a valid cron expression. Use e.g. "*/30 * * * *" or "every 30 minutes".`
}

/** A cron expression for what people and models write, such as "every 30 minutes"; null where it is not understood. */
export function scheduleToCron(schedule: string | undefined): string | null {
  const text = schedule?.trim().toLowerCase()
  if (!text) return null
  if (parseCronExpression(text)) return text
  const [, digits, unit] = /^every\s+(\d+)\s+(minute|hour)s?$/.exec(text) ?? []
  if (!unit) return Object.hasOwn(PHRASES, text) ? PHRASES[text]! : readDayAndTime(text)
  const count = Number(digits)
  // A step has to stay within its field, so 60 minutes become the hourly expression and 90 give
  // null.
  if (unit === 'minute') return count === 60 ? '0 * * * *' : count >= 1 && count < 60 ? `*/${count} * * * *` : null
  return count === 24 ? '0 0 * * *' : count >= 1 && count < 24 ? `0 */${count} * * *` : null
}

function readDayAndTime(text: string): string | null {
  const [, day = '', hour = '9', minute = '0', half] = DAY_AND_TIME.exec(text) ?? []
  if (!Object.hasOwn(DAYS, day)) return null
  // The remainder puts 12 am at 0 and 12 pm at 12, while 5 pm becomes 17.
  const hours = half ? (Number(hour) % 12) + (half === 'pm' ? 12 : 0) : Number(hour)
  const cron = `${Number(minute)} ${hours} * * ${DAYS[day]}`
  // The pattern lets any two digits through; "daily at 25" is only refused here.
  return parseCronExpression(cron) && cron
}
