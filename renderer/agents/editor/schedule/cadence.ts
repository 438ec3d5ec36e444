/** How often an agent runs, as the user chooses it, and the cron expression that says the same. */
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'

type TimeOfDay = { hour: number; minute: number }

export type CadenceBuilder =
  | { kind: 'every-minute' | 'hourly' }
  | { kind: 'every-n-minutes' | 'every-n-hours'; n: number }
  | ({ kind: 'daily' } & TimeOfDay)
  /** 0 is Sunday. In the order in which they were chosen. */
  | ({ kind: 'weekly'; daysOfWeek: number[] } & TimeOfDay)
  | ({ kind: 'monthly'; dayOfMonth: number } & TimeOfDay)
  | { kind: 'custom'; expression: string }

export type CadenceKind = CadenceBuilder['kind']

/** On a later day, an agent does not run in February, and on the 31st in seven months alone. */
export const DAYS_OF_EVERY_MONTH = 28

const MORNING = { hour: 9, minute: 0 }

/** In the order of the menu, each with what it begins with. The user's own expression begins with what stood there. */
export const CADENCE_OPTIONS: readonly { label: string; builder: CadenceBuilder }[] = [
  { label: 'Every minute', builder: { kind: 'every-minute' } },
  { label: 'Every few minutes', builder: { kind: 'every-n-minutes', n: 5 } },
  { label: 'Every hour', builder: { kind: 'hourly' } },
  { label: 'Every few hours', builder: { kind: 'every-n-hours', n: 2 } },
  { label: 'Daily at a set time', builder: { kind: 'daily', ...MORNING } },
  { label: 'Weekly on chosen days', builder: { kind: 'weekly', daysOfWeek: [1, 2, 3, 4, 5], ...MORNING } },
  { label: 'Monthly on a set date', builder: { kind: 'monthly', dayOfMonth: 1, ...MORNING } },
  { label: 'Custom cron expression', builder: { kind: 'custom', expression: '' } },
]

export function defaultBuilderForKind(kind: CadenceKind, current: CadenceBuilder): CadenceBuilder {
  if (kind === 'custom') return { kind, expression: cronFromBuilder(current) }
  return CADENCE_OPTIONS.find(({ builder }) => builder.kind === kind)!.builder
}

export function cronFromBuilder(builder: CadenceBuilder): string {
  switch (builder.kind) {
    case 'every-minute':
      return '* * * * *'
    case 'every-n-minutes':
      return `*/${builder.n} * * * *`
    case 'hourly':
      return '0 * * * *'
    case 'every-n-hours':
      return `0 */${builder.n} * * *`
    case 'daily':
      return `${builder.minute} ${builder.hour} * * *`
    case 'weekly':
      return `${builder.minute} ${builder.hour} * * ${builder.daysOfWeek.join(',')}`
    case 'monthly':
      return `${builder.minute} ${builder.hour} ${builder.dayOfMonth} * *`
    case 'custom':
      return builder.expression
  }
}

/** A text of any other form is the user's own expression. Nothing is checked: what is out of range is shown as it is. */
export function cronToBuilder(schedule: string | undefined): CadenceBuilder {
  const text = (schedule ?? '').trim()
  const custom: CadenceBuilder = { kind: 'custom', expression: text }
  if (text === '* * * * *') return { kind: 'every-minute' }
  if (text === '0 * * * *') return { kind: 'hourly' }
  const fields = text.split(/\s+/)
  if (fields.length !== 5) return custom
  const [minute, hour, dayOfMonth, month, dayOfWeek] = fields as [string, string, string, string, string]
  if (month !== '*') return custom

  const isEveryDay = dayOfMonth === '*' && dayOfWeek === '*'
  if (isEveryDay && hour === '*' && stepOf(minute)) return { kind: 'every-n-minutes', n: stepOf(minute) }
  if (isEveryDay && minute === '0' && stepOf(hour)) return { kind: 'every-n-hours', n: stepOf(hour) }
  if (!isDigits(minute) || !isDigits(hour)) return custom
  const time = { hour: Number(hour), minute: Number(minute) }
  if (isEveryDay) return { kind: 'daily', ...time }
  if (dayOfMonth === '*') {
    const daysOfWeek = dayOfWeek
      .split(',')
      .map(Number)
      .filter((day) => !Number.isNaN(day))
    return daysOfWeek.length > 0 ? { kind: 'weekly', daysOfWeek, ...time } : custom
  }
  const isMonthly = dayOfWeek === '*' && isDigits(dayOfMonth)
  return isMonthly ? { kind: 'monthly', dayOfMonth: Number(dayOfMonth), ...time } : custom
}

const isDigits = (field: string) => /^[0-9]+$/.test(field)

/** 0 for a field without one. */
function stepOf(field: string): number {
  const step = field.startsWith('*/') ? Number(field.slice(2)) : 0
  return Number.isFinite(step) && step > 0 ? step : 0
}

/** In the user's words; null for an expression that never fires. */
export function nextRunText(expression: string): string | null {
  const next = parseCronExpression(expression)?.nextRun()
  if (!next) return null
  const form = { weekday: 'short', month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const
  return next.toLocaleString(undefined, form)
}
