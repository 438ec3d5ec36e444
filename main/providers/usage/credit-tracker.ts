/**
 * Books every model call that a provider bills, and holds the calls to the limits on what they may cost. Entries are saved
 * every half minute, so that a call never waits for the disk.
 */
import { isLocalOllamaModel, isOllamaModel } from '../../../window-bridge/models/model-ids.ts'
import type { UsageEntry, UsageFeature, UsageSummary } from '../../../window-bridge/usage.ts'
import { OLLAMA_PROVIDER_ID } from '../provider-entry.ts'
import { type BudgetCheck, type BudgetPolicy, type BudgetReason, DEFAULT_BUDGET_POLICY } from './budget.ts'
import type { ModelPricing } from './model-pricing.ts'
import { startOfDay } from './start-of-day.ts'
import { tokenCount } from './token-count.ts'
import { UsageLedger } from './usage-ledger.ts'
import { summarizeUsage } from './usage-sums.ts'
import { addUsd, roundUsd } from './usd.ts'

const FLUSH_EVERY_MS = 30_000
const MILLION = 1_000_000

export type UsageRecordInput = {
  feature: UsageFeature
  model: string
  /** For calls that are billed by the token: the model as the price list may write it. */
  priceListName?: string | undefined
  providerId: string
  /** With the cached ones. */
  inputTokens?: number | undefined
  outputTokens?: number | undefined
  cachedTokens?: number | undefined
  /** For calls that are not priced by their tokens. */
  costUsdOverride?: number | undefined
  agentId?: string | undefined
  taskKey?: string | undefined
}

type TokenCounts = Pick<UsageEntry, 'inputTokens' | 'outputTokens' | 'cachedTokens'>

type Dependencies = {
  /** `usage.json` of the account. */
  locateFile: () => string
  pricing: ModelPricing
  isCustomApiModel: (model: string) => boolean
  now: () => number
  log: (message: string) => void
}

export class CreditTracker {
  readonly #dependencies: Dependencies
  /** By their paths. */
  readonly #ledgers = new Map<string, UsageLedger>()
  #policy = DEFAULT_BUDGET_POLICY
  #flushTimer: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** From then on the ledger is saved regularly. */
  initialize(): void {
    clearInterval(this.#flushTimer)
    this.#flushTimer = setInterval(() => this.flush(), FLUSH_EVERY_MS).unref()
  }

  /** Saves what is new. The next call opens the ledger of whichever account is signed in by then. */
  destroy(): void {
    clearInterval(this.#flushTimer)
    for (const ledger of this.#ledgers.values()) ledger.close()
  }

  // ---- the ledger

  /** Answers what the call has cost, in US dollars. */
  record(input: UsageRecordInput): number {
    return this.#book(input, this.#ledger)
  }

  /** Records a call that begins now. Whoever makes it pays for it, also when another account is signed in at its end. */
  beginCall(): (input: UsageRecordInput) => number {
    const ledger = this.#ledger
    return (input) => this.#book(input, ledger)
  }

  #book(input: UsageRecordInput, ledger: UsageLedger): number {
    const { costUsdOverride, priceListName: _, ...labels } = input
    const tokens = {
      inputTokens: tokenCount(input.inputTokens),
      outputTokens: tokenCount(input.outputTokens),
      cachedTokens: tokenCount(input.cachedTokens),
    }
    const costUsd = Number.isFinite(costUsdOverride)
      ? roundUsd(Math.max(0, costUsdOverride!))
      : this.#price(input, tokens)
    const totalTokens = tokens.inputTokens + tokens.outputTokens
    ledger.add({ timestamp: this.#dependencies.now(), ...labels, ...tokens, totalTokens, costUsd })
    return costUsd
  }

  getSummary(since = 0): UsageSummary {
    return summarizeUsage(this.getEntries(since))
  }

  getTodaySummary(): UsageSummary {
    return this.getSummary(startOfDay(this.#dependencies.now()))
  }

  /** Since the app was started. */
  getSessionSummary(): UsageSummary {
    return summarizeUsage(this.#ledger.session)
  }

  /** The newest, in the order in which they were made. */
  getRecentEntries(count = 50): UsageEntry[] {
    return count > 0 ? this.#ledger.entries.slice(-count) : []
  }

  getEntries(since = 0): UsageEntry[] {
    return this.#ledger.entries.filter(({ timestamp }) => timestamp >= since)
  }

  flush(): void {
    for (const ledger of this.#ledgers.values()) ledger.save()
  }

  // ---- the budget

  setBudgetPolicy(changes: Partial<BudgetPolicy>): void {
    this.#policy = { ...this.#policy, ...changes }
  }

  getBudgetPolicy(): BudgetPolicy {
    return { ...this.#policy }
  }

  checkBudget(agentId?: string, model?: string): BudgetCheck {
    const { dailyLimitUsd, sessionLimitUsd, perAgentDailyLimitUsd, hardStop } = this.#policy
    const isOfOllama = isOllamaModel(model) || isLocalOllamaModel(model)
    if (isOfOllama || (model && this.#dependencies.isCustomApiModel(model))) {
      return { withinBudget: true, spentUsd: 0, limitUsd: dailyLimitUsd, percentUsed: 0 }
    }
    const { entries, session } = this.#ledger
    const now = this.#dependencies.now()
    const midnight = startOfDay(now)
    // A clock that went ahead for a while leaves calls that would count on every day until theirs.
    const today = entries.filter(({ timestamp }) => timestamp >= midnight && timestamp <= now)
    const spentToday = spentIn(today)
    const limits: [reason: BudgetReason, spentUsd: number, limitUsd: number][] = [
      ['daily_limit', spentToday, dailyLimitUsd],
      ['session_limit', spentIn(session), sessionLimitUsd],
    ]
    if (agentId && perAgentDailyLimitUsd > 0) {
      limits.push(['agent_daily_limit', spentIn(today, agentId), perAgentDailyLimitUsd])
    }
    const reached = hardStop && limits.find(([, spentUsd, limitUsd]) => spentUsd >= limitUsd)
    if (!reached) return { withinBudget: true, ...usedPart(spentToday, dailyLimitUsd) }
    const [reason, spentUsd, limitUsd] = reached
    return { withinBudget: false, reason, ...usedPart(spentUsd, limitUsd) }
  }

  get #ledger(): UsageLedger {
    const { locateFile, now, log } = this.#dependencies
    const path = locateFile()
    const ledger = this.#ledgers.get(path) ?? new UsageLedger({ path, now, log })
    this.#ledgers.set(path, ledger)
    return ledger
  }

  #price({ model, priceListName, providerId }: UsageRecordInput, tokens: TokenCounts): number {
    if (isOllamaModel(model) || providerId === OLLAMA_PROVIDER_ID) return 0
    const { inputTokens, outputTokens, cachedTokens } = tokens
    const price = this.#dependencies.pricing.getModelPricing(model, priceListName)
    const uncachedTokens = Math.max(0, inputTokens - cachedTokens)
    const cost = uncachedTokens * price.input + outputTokens * price.output + cachedTokens * price.cached
    return roundUsd(cost / MILLION)
  }
}

function spentIn(entries: readonly UsageEntry[], agentId?: string): number {
  let spentUsd = 0
  for (const entry of entries) {
    if (!agentId || entry.agentId === agentId) spentUsd = addUsd(spentUsd, entry.costUsd)
  }
  return spentUsd
}

function usedPart(spentUsd: number, limitUsd: number) {
  return { spentUsd, limitUsd, percentUsed: limitUsd ? (spentUsd / limitUsd) * 100 : 0 }
}
