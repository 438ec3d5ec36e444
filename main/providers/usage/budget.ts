/** How much the app may spend by itself. Models that cost nothing, and the user's own endpoints, have no budget. */
export type BudgetPolicy = {
  dailyLimitUsd: number
  /** For one run of the app. */
  sessionLimitUsd: number
  /** No limit when 0. */
  perAgentDailyLimitUsd: number
  /** Whether a limit that is reached stops further calls. */
  hardStop: boolean
}

export type BudgetReason = 'daily_limit' | 'session_limit' | 'agent_daily_limit'

export type BudgetCheck = { spentUsd: number; limitUsd: number; percentUsed: number } & (
  | { withinBudget: true; reason?: undefined }
  | { withinBudget: false; reason: BudgetReason }
)

export const DEFAULT_BUDGET_POLICY: BudgetPolicy = {
  dailyLimitUsd: 5,
  sessionLimitUsd: 1,
  perAgentDailyLimitUsd: 2,
  hardStop: true,
}

export class BudgetExceededError extends Error {
  readonly reason: BudgetReason
  readonly spentUsd: number
  readonly limitUsd: number

  constructor(reason: BudgetReason, spentUsd: number, limitUsd: number) {
    super(`Budget exceeded (${reason}): spent $${spentUsd.toFixed(2)} / limit $${limitUsd.toFixed(2)}`)
    this.name = 'BudgetExceededError'
    this.reason = reason
    this.spentUsd = spentUsd
    this.limitUsd = limitUsd
  }
}
