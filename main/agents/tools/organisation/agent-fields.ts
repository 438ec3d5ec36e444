import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'

/** They stand in the prompt of the agent, its name also in those of its colleagues: too long a prompt would end each run. */
const MAX_LENGTHS = { name: 100, goal: 10_000, role: 50_000, prompt: 50_000, description: 50_000, systemPrompt: 50_000 }

/** Throws what to tell the agent that wants another one: nobody finds one without a name. */
export function checkNewAgent(fields: Record<string, unknown>): void {
  if (!textOf(fields['name']).trim()) throw new Error('The new agent needs a name')
  checkAgentFields(fields)
}

/** The same for an agent that is to be changed. A schedule that is never due would look like one that works. */
export function checkAgentFields(fields: Record<string, unknown>): void {
  for (const [field, max] of Object.entries(MAX_LENGTHS)) {
    if (textOf(fields[field]).length > max) throw new Error(`The ${field} is too long (max ${max} characters)`)
  }
  const schedule = textOf(fields['schedule'])
  if (schedule && !parseCronExpression(schedule)) throw new Error(`Invalid cron expression: "${schedule}"`)
}
