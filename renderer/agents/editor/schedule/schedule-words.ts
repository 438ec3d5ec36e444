/*
 * Turns a cron expression into a phrase, by reading it as a cadence and wording that by its kind.
 * A custom cadence is told by its bare expression.
 */
import { cronToBuilder, DAYS_OF_EVERY_MONTH } from './cadence.ts'

const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
const WEEKDAYS = '1,2,3,4,5'

/** "every 5 minutes", "Monday to Friday at 9:00 AM": for somebody who has never seen a cron expression. */
export function scheduleInWords(expression: string): string {
  // "0 9 * * 1-5" becomes "0 9 * * 1,2,3,4,5", the list that `WEEKDAYS` is compared with below.
  // Trimming comes first, as the pattern looks at the very end.
  const cadence = cronToBuilder(expression.trim().replace(/ 1-5$/, ` ${WEEKDAYS}`))
  switch (cadence.kind) {
    case 'every-minute':
      return 'every minute'
    case 'every-n-minutes':
      return `every ${cadence.n} minutes`
    case 'hourly':
      return 'every hour'
    case 'every-n-hours':
      return `every ${cadence.n} hours`
    case 'daily':
      return `every day at ${timeOf(cadence)}`
    case 'weekly': {
      const days = cadence.daysOfWeek
      // The comparison needs the days in rising order. `% 7` makes both 0 and 7 Sunday.
      const named = String(days) === WEEKDAYS ? 'Monday to Friday' : days.map((day) => DAYS[day % 7]).join(', ')
      return `${named} at ${timeOf(cadence)}`
    }
    case 'monthly': {
      const which = cadence.dayOfMonth > DAYS_OF_EVERY_MONTH ? ' that has it' : ''
      return `on day ${cadence.dayOfMonth} of each month${which} at ${timeOf(cadence)}`
    }
    case 'custom':
      return `by the schedule ${cadence.expression}`
  }
}

function timeOf({ hour, minute }: { hour: number; minute: number }): string {
  // The date is arbitrary: the time alone is printed, in the default locale.
  return new Date(2000, 0, 1, hour, minute).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
}
