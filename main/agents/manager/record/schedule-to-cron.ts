import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'

const PHRASES: Record<string, string> = {
  hourly: '0 * * * *',
  'every hour': '0 * * * *',
  daily: '0 9 * * *',
  'every day': '0 9 * * *',
  weekly: '0 9 * * 1',
  'every week': '0 9 * * 1',
  monthly: '0 9 1 * *',
  'every month': '0 9 1 * *',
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
  if (!unit) return Object.hasOwn(PHRASES, text) ? PHRASES[text]! : null
  const count = Number(digits)
  if (unit === 'minute') return count === 60 ? '0 * * * *' : count >= 1 && count < 60 ? `*/${count} * * * *` : null
  return count === 24 ? '0 0 * * *' : count >= 1 && count < 24 ? `0 */${count} * * *` : null
}
