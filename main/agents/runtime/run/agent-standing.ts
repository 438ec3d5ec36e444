/**
 * How an agent stands: its status, what it may still use today, how often it has failed and what it said last. The record is the
 * manager's, which sees each change at once.
 */
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentStatus } from '../../agent-config.ts'
import { writeAgentConfig } from '../../write-agent-config.ts'
import type { AgentRun } from './agent-run.ts'
import type { RuntimeAgent } from './agent-runtime.ts'
import { type Checkpoint, loadCheckpoint, removeCheckpoint, saveCheckpoint } from './checkpoint.ts'

const MAX_FAILURES = 3

type Dependencies = { agent: RuntimeAgent; now: () => number; log: (message: string) => void }

export class AgentStanding {
  readonly #dependencies: Dependencies
  lastOutput = ''
  #consecutiveFailures = 0
  #isClosed = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The agent is deleted, or its account left: nothing is written any more. */
  close(): void {
    this.#isClosed = true
  }

  setStatus(status: AgentStatus, detail?: string): void {
    if (this.#isClosed) return
    const { config, hooks } = this.#dependencies.agent
    config.status = status
    this.#try('a status was not told', () => hooks.onStatusChange(status, detail))
  }

  /** Who was stopped or has failed meanwhile stays so. */
  endRunning(detail: string): void {
    const { config } = this.#dependencies.agent
    this.setStatus(config.status === 'running' ? 'idle' : config.status, detail)
  }

  // ---- the runs

  /** False when the agent has used up what it may use in a day. */
  beginRun({ startedAt }: AgentRun): boolean {
    const { config, agentDir } = this.#dependencies.agent
    const { budget } = config
    this.#resetDailyBudgetIfNeeded()
    const checkpoint = loadCheckpoint(agentDir)
    if (checkpoint) this.#restore(checkpoint)
    if (budget.tokensUsedToday >= budget.perDayTokens) return false
    budget.tokensUsedSession = 0
    config.lastRunAt = startedAt
    return true
  }

  countTokens(run: AgentRun, tokens: number): void {
    const { budget } = this.#dependencies.agent.config
    this.#resetDailyBudgetIfNeeded()
    run.tokensUsed += tokens
    budget.tokensUsedSession += tokens
    budget.tokensUsedToday += tokens
  }

  countSuccess(): void {
    this.#consecutiveFailures = 0
  }

  countFailure(): void {
    const { config } = this.#dependencies.agent
    this.#consecutiveFailures++
    if (this.#consecutiveFailures < MAX_FAILURES) return
    config.status = 'failed'
    config.failCount++
  }

  // ---- its files

  /** After each turn of the model. */
  save(messagesCount: number): void {
    const { agent, now } = this.#dependencies
    const { config, agentDir } = agent
    const { tokensUsedSession, tokensUsedToday } = config.budget
    this.#try('a checkpoint was not written', () =>
      saveCheckpoint(agentDir, {
        timestamp: now(),
        messagesCount,
        tokensUsedSession,
        tokensUsedToday,
        consecutiveFailures: this.#consecutiveFailures,
        lastOutput: this.lastOutput,
        status: config.status,
      }),
    )
    this.#try('a record was not written', () => writeAgentConfig(agentDir, config))
  }

  forgetRun(): void {
    this.#try('a checkpoint was not removed', () => removeCheckpoint(this.#dependencies.agent.agentDir))
  }

  #restore({ timestamp, tokensUsedToday, consecutiveFailures }: Checkpoint) {
    const { budget } = this.#dependencies.agent.config
    this.#consecutiveFailures = consecutiveFailures
    // What was used on an earlier day does not count against this one.
    if (dayOf(timestamp) === this.#today) budget.tokensUsedToday = Math.max(budget.tokensUsedToday, tokensUsedToday)
  }

  #resetDailyBudgetIfNeeded() {
    const { budget } = this.#dependencies.agent.config
    if (budget.lastResetDate === this.#today) return
    budget.tokensUsedToday = 0
    budget.lastResetDate = this.#today
  }

  get #today(): string {
    return dayOf(this.#dependencies.now())
  }

  /** A run goes on whatever becomes of these. */
  #try(failure: string, work: () => void) {
    if (this.#isClosed) return
    try {
      work()
    } catch (error) {
      const { agent, log } = this.#dependencies
      log(`"${agent.config.name}" ${failure}: ${errorMessage(error)}`)
    }
  }
}

/** In UTC, as 2026-01-31. */
function dayOf(time: number): string {
  return new Date(time).toISOString().slice(0, 10)
}
