import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'

/** Throws what to tell the agent that wants another one: nobody finds one without a name. */
export function checkNewAgent({ name, schedule }: Record<string, unknown>): void {
  if (!textOf(name).trim()) throw new Error('The new agent needs a name')
  checkSchedule(schedule)
}

/** A schedule that is never due would look like one that works. */
export function checkSchedule(schedule: unknown): void {
  const expression = textOf(schedule)
  if (expression && !parseCronExpression(expression)) throw new Error(`Invalid cron expression: "${expression}"`)
}
