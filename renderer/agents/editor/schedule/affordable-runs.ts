import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import { parseCronExpression } from '../../../../window-bridge/cron-expression.ts'
import { hasTokenLimit } from '../../agent-health.ts'

/** Even the shortest run takes two steps, and each sends the agent's whole prompt. */
const TOKENS_PER_RUN = 30_000
const DAY_MS = 86_400_000

type Agent = Pick<AgentStatusRow, 'schedule' | 'tokenBudget' | 'adapterType'>

/** How often an agent can run each day with its budget, where its schedule wants more; null where that is enough. */
export function affordableRuns(agent: Agent): number | null {
  const { schedule, tokenBudget } = agent
  if (!schedule || !hasTokenLimit(agent)) return null
  const affordable = Math.max(1, Math.floor(tokenBudget / TOKENS_PER_RUN))
  const cron = parseCronExpression(schedule)
  const first = cron?.nextRun()
  const endOfDay = (first?.getTime() ?? 0) + DAY_MS
  let runs = 0
  for (let run = first; run && run.getTime() < endOfDay; run = cron?.nextRun(run)) {
    if (++runs > affordable) return affordable
  }
  return null
}
