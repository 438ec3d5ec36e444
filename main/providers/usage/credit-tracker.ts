/**
 * The ledger of all model calls that a provider bills, and the limits on what they may cost. Entries are kept in memory and
 * saved every half minute, so that a call never waits for the disk.
 */
import { renameSync } from 'node:fs'
import { isOllamaModel } from '../../../window-bridge/models/model-ids.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { type Check, isNumber, isRecord, isText, orAbsent, recordOf } from '../../../window-bridge/shapes.ts'
import type { UsageEntry, UsageFeature, UsageSummary } from '../../../window-bridge/usage.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { type BudgetCheck, type BudgetPolicy, type BudgetReason, DEFAULT_BUDGET_POLICY } from './budget.ts'
import type { ModelPricing } from './model-pricing.ts'
import { startOfDay } from './start-of-day.ts'
import { summarizeUsage } from './usage-sums.ts'
import { addUsd, roundUsd } from './usd.ts'

const FLUSH_EVERY_MS = 30_000
const KEPT_MS = 30 * 24 * 60 * 60 * 1_000
/** An earlier version counted a whole Gemini CLI session anew for each of its messages. */
const IMPOSSIBLE_GEMINI_TOKENS = 2_000_000
const MILLION = 1_000_000

export type UsageRecordInput = {
  feature: UsageFeature
  model: string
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

type Dependencies = {
  /** `usage.json` of the account. */
  locateFile: () => string
  pricing: ModelPricing
  isCustomApiModel: (model: string) => boolean
  now: () => number
  log: (message: string) => void
}

const isUsageEntry = recordOf<UsageEntry>({
  timestamp: isNumber,
  feature: isText as Check<UsageFeature>, // another version may know more of them
  model: isText,
  providerId: isText,
  inputTokens: isNumber,
  outputTokens: isNumber,
  cachedTokens: isNumber,
  totalTokens: isNumber,
  costUsd: isNumber,
  agentId: orAbsent(isText),
  taskKey: orAbsent(isText),
})

export class CreditTracker {
  readonly #dependencies: Dependencies
  readonly #startedAt: number
  #policy = DEFAULT_BUDGET_POLICY
  #loadedEntries: UsageEntry[] | undefined
  #hasChanged = false
  #flushTimer: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#startedAt = dependencies.now()
  }

  /** From then on the ledger is saved regularly. */
  initialize(): void {
    clearInterval(this.#flushTimer)
    this.#flushTimer = setInterval(() => this.flush(), FLUSH_EVERY_MS).unref()
  }

  /** Saves what is new. The next call opens the ledger of whichever account is signed in by then. */
  destroy(): void {
    clearInterval(this.#flushTimer)
    this.flush()
    this.#loadedEntries = undefined
    this.#hasChanged = false
  }

  // ---- the ledger

  record(input: UsageRecordInput): void {
    const { inputTokens = 0, outputTokens = 0, cachedTokens = 0, costUsdOverride, ...labels } = input
    this.#entries.push({
      timestamp: this.#dependencies.now(),
      ...labels,
      inputTokens,
      outputTokens,
      cachedTokens,
      totalTokens: inputTokens + outputTokens,
      costUsd: Number.isFinite(costUsdOverride) ? roundUsd(Math.max(0, costUsdOverride!)) : this.#price(input),
    })
    this.#hasChanged = true
  }

  getSummary(since = 0): UsageSummary {
    return summarizeUsage(this.getEntries(since))
  }

  getTodaySummary(): UsageSummary {
    return this.getSummary(startOfDay(this.#dependencies.now()))
  }

  /** Since the app was started. */
  getSessionSummary(): UsageSummary {
    return this.getSummary(this.#startedAt)
  }

  /** The newest, in the order in which they were made. */
  getRecentEntries(count = 50): UsageEntry[] {
    return count > 0 ? this.#entries.slice(-count) : []
  }

  getEntries(since = 0): UsageEntry[] {
    return this.#entries.filter(({ timestamp }) => timestamp >= since)
  }

  flush(): void {
    if (!this.#hasChanged) return
    const { locateFile, now, log } = this.#dependencies
    try {
      const entries = this.getEntries(now() - KEPT_MS)
      writeFileAtomically(locateFile(), JSON.stringify({ entries }))
      this.#hasChanged = false
    } catch (error) {
      log(`[usage] the ledger could not be saved: ${errorMessage(error)}`)
    }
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
    if (model && (isOllamaModel(model) || this.#dependencies.isCustomApiModel(model))) {
      return { withinBudget: true, spentUsd: 0, limitUsd: dailyLimitUsd, percentUsed: 0 }
    }
    const midnight = startOfDay(this.#dependencies.now())
    const spentToday = this.#spentSince(midnight)
    const limits: [reason: BudgetReason, spentUsd: number, limitUsd: number][] = [
      ['daily_limit', spentToday, dailyLimitUsd],
      ['session_limit', this.#spentSince(this.#startedAt), sessionLimitUsd],
    ]
    if (agentId && perAgentDailyLimitUsd > 0) {
      limits.push(['agent_daily_limit', this.#spentSince(midnight, agentId), perAgentDailyLimitUsd])
    }
    const reached = hardStop && limits.find(([, spentUsd, limitUsd]) => spentUsd >= limitUsd)
    if (!reached) return { withinBudget: true, ...usedPart(spentToday, dailyLimitUsd) }
    const [reason, spentUsd, limitUsd] = reached
    return { withinBudget: false, reason, ...usedPart(spentUsd, limitUsd) }
  }

  #spentSince(time: number, agentId?: string): number {
    let spentUsd = 0
    for (const entry of this.#entries) {
      if (entry.timestamp >= time && (!agentId || entry.agentId === agentId)) spentUsd = addUsd(spentUsd, entry.costUsd)
    }
    return spentUsd
  }

  #price({ model, inputTokens = 0, outputTokens = 0, cachedTokens = 0 }: UsageRecordInput): number {
    if (isOllamaModel(model)) return 0
    const price = this.#dependencies.pricing.getModelPricing(model)
    const uncachedTokens = Math.max(0, inputTokens - cachedTokens)
    const cost = uncachedTokens * price.input + outputTokens * price.output + cachedTokens * price.cached
    return roundUsd(cost / MILLION)
  }

  // ---- the file

  get #entries(): UsageEntry[] {
    this.#loadedEntries ??= this.#load()
    return this.#loadedEntries
  }

  #load(): UsageEntry[] {
    const { locateFile, now } = this.#dependencies
    const path = locateFile()
    const file = readJsonFile(path)
    if (!file.ok) {
      if (file.reason === 'unreadable') this.#setAside(path, file.error)
      return []
    }
    const stored = isRecord(file.value) && Array.isArray(file.value['entries']) ? file.value['entries'] : []
    const recent = stored.filter(isUsageEntry).filter(({ timestamp }) => timestamp > now() - KEPT_MS)
    const entries = recent.filter((entry) => !isMiscounted(entry))
    if (entries.length < recent.length) this.#hasChanged = true
    return entries
  }

  /** The next save would replace a month of entries that somebody may still repair. */
  #setAside(path: string, fault: string) {
    const { now, log } = this.#dependencies
    log(`[usage] the ledger cannot be read and starts empty: ${fault}`)
    try {
      renameSync(path, `${path}.damaged-${now()}`)
    } catch (error) {
      log(`[usage] the damaged ledger could not be set aside: ${errorMessage(error)}`)
    }
  }
}

function isMiscounted({ providerId, totalTokens }: UsageEntry): boolean {
  return providerId === 'user-google' && totalTokens > IMPOSSIBLE_GEMINI_TOKENS
}

function usedPart(spentUsd: number, limitUsd: number) {
  return { spentUsd, limitUsd, percentUsed: limitUsd ? (spentUsd / limitUsd) * 100 : 0 }
}
