/*
 * Adds up a list of usage entries into totals and into breakdowns by feature, model, provider and
 * agent. One loop sums the totals, then sumBy walks the same entries again for each breakdown.
 * Nothing is kept between calls, and an empty list gives zeros and empty breakdowns.
 */
import type { UsageBucket, UsageEntry, UsageSummary } from '../../../window-bridge/usage.ts'
import { addUsd } from './usd.ts'

export function summarizeUsage(entries: UsageEntry[]): UsageSummary {
  const sums = { totalCostUsd: 0, totalInputTokens: 0, totalOutputTokens: 0, totalCachedTokens: 0 }
  for (const { costUsd, inputTokens, outputTokens, cachedTokens } of entries) {
    sums.totalCostUsd = addUsd(sums.totalCostUsd, costUsd)
    sums.totalInputTokens += inputTokens
    sums.totalOutputTokens += outputTokens
    sums.totalCachedTokens += cachedTokens
  }
  return {
    ...sums,
    totalCalls: entries.length,
    byFeature: sumBy(entries, ({ feature }) => feature),
    byModel: sumBy(entries, ({ model }) => model),
    byProvider: sumBy(entries, ({ providerId }) => providerId),
    byAgent: sumBy(entries, ({ agentId }) => agentId),
  }
}

function sumBy(entries: UsageEntry[], keyOf: (entry: UsageEntry) => string | undefined): Record<string, UsageBucket> {
  const buckets = new Map<string, UsageBucket>()
  for (const entry of entries) {
    const key = keyOf(entry)
    // An entry without a key still counts in the totals: of three calls, one without an agentId,
    // totalCalls is 3 but the calls in byAgent add up to 2.
    if (!key) continue
    const bucket = buckets.get(key) ?? { calls: 0, tokens: 0, costUsd: 0 }
    bucket.calls++
    bucket.tokens += entry.totalTokens
    bucket.costUsd = addUsd(bucket.costUsd, entry.costUsd)
    buckets.set(key, bucket)
  }
  return Object.fromEntries(buckets)
}
