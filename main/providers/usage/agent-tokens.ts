/** What one agent used, as its page shows it and as the user takes it into a spreadsheet. */
import type { AgentTokenSummary, UsageEntry, UsageTotals } from '../../../window-bridge/usage.ts'
import { isLocalCall } from '../provider-entry.ts'
import { startOfDay } from './start-of-day.ts'

/**
 * The names stand in the order in which buildUsageCsv lists its values. Nothing else ties the two
 * together, so a column must be added or moved in both places.
 */
const CSV_COLUMNS = 'timestamp_iso,model,provider_id,feature,input_tokens,output_tokens,cached_tokens,total_tokens'

export function getAgentTokenSummary(ledger: UsageEntry[], agentId: string, now: number): AgentTokenSummary {
  const { counted, local } = entriesOf(ledger, agentId)
  // There is no upper bound, so an entry stamped later than `now` counts as today's too.
  const today = counted.filter(({ timestamp }) => timestamp >= startOfDay(now))
  const models = Object.entries(Object.groupBy(counted, ({ model }) => model))
  return {
    agentId,
    today: addUp(today),
    total: addUp(counted),
    byModel: Object.fromEntries(models.map(([model, entries = []]) => [model, addUp(entries)])),
    localOnly: counted.length === 0 && local.length > 0,
    lastUpdated: now,
  }
}

export function buildUsageCsv(ledger: UsageEntry[], agentId: string): string {
  const rows = entriesOf(ledger, agentId).counted.map((entry) => {
    // Only these texts can hold a comma or a quote. The numbers and the UTC time cannot, so they
    // are joined as they are.
    const texts = [entry.model, entry.providerId, entry.feature].map(csvField)
    const { timestamp, inputTokens, outputTokens, cachedTokens, totalTokens } = entry
    return [new Date(timestamp).toISOString(), ...texts, inputTokens, outputTokens, cachedTokens, totalTokens].join()
  })
  // The empty last item ends the table with a line break. An agent without counted calls gets the
  // column names and that break.
  return [CSV_COLUMNS, ...rows, ''].join('\n')
}

/** Models on the user's own machine cost nobody anything. */
function entriesOf(ledger: UsageEntry[], agentId: string) {
  const entries = ledger.filter((entry) => entry.agentId === agentId)
  return {
    counted: entries.filter(({ providerId, model }) => !isLocalCall(providerId, model)),
    local: entries.filter(({ providerId, model }) => isLocalCall(providerId, model)),
  }
}

/**
 * An empty list gives zeros in every field, so a day without calls needs no case of its own.
 */
function addUp(entries: UsageEntry[]): UsageTotals {
  const sum = (count: (entry: UsageEntry) => number) => entries.reduce((total, entry) => total + count(entry), 0)
  return {
    inputTokens: sum((entry) => entry.inputTokens),
    outputTokens: sum((entry) => entry.outputTokens),
    cachedTokens: sum((entry) => entry.cachedTokens),
    totalTokens: sum((entry) => entry.totalTokens),
    calls: entries.length,
  }
}

/**
 * A quote is doubled and the whole field is put in quotes: a "b", c becomes "a ""b"", c".
 */
function csvField(text: string): string {
  return /["\n,]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}
