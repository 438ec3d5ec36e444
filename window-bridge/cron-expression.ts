/** The recurring times of agents, in local time: five fields, as cron writes them. */
import { Cron } from 'croner'

/** Null for a text that is no such expression. Nothing runs: the answer only knows the times. */
export function parseCronExpression(expression: string): Cron | null {
  const text = expression.trim()
  if (text.split(/\s+/).length !== 5) return null // the parser would take a nickname or a date as well
  try {
    return new Cron(text, { mode: '5-part', paused: true })
  } catch {
    return null
  }
}
