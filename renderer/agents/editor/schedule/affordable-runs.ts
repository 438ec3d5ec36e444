import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'

/** Even the shortest run takes two steps, and each sends the agent's whole prompt. */
const TOKENS_PER_RUN = 30_000
const DAY_MS = 86_400_000

type Agent = Pick<AgentStatusRow, 'schedule' | 'tokenBudget' | 'adapterType'>

/** How often an agent can run each day with its budget, where its schedule wants more; null where that is enough. */
export function affordableRuns({ schedule, tokenBudget, adapterType }: Agent): number | null {
  if (!schedule || adapterType !== 'openai_inprocess') return null // the coding CLIs have no such limit
  const affordable = Math.max(1, Math.floor(tokenBudget / TOKENS_PER_RUN))
  const times = parseCronExpression(schedule)?.nextRuns(affordable + 1) ?? []
  const [first, tooMany] = [times[0], times[affordable]]
  return first && tooMany && tooMany.getTime() - first.getTime() < DAY_MS ? affordable : null
}
