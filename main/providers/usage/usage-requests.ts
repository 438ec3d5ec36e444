/** The pages' requests about what the model calls used and cost. */
import type { AnswerRequest } from '../../app/page-calls.ts'
import { buildUsageCsv, getAgentTokenSummary } from './agent-tokens.ts'
import type { CreditTracker } from './credit-tracker.ts'

/**
 * The clock is passed in as a function, so that it is read for each request and not once when the
 * answers are registered.
 */
type Dependencies = { creditTracker: CreditTracker; now: () => number }

export function answerUsageRequests(answer: AnswerRequest, { creditTracker, now }: Dependencies) {
  answer('dori:get-usage-summary', (period) => {
    if (period === 'session') return creditTracker.getSessionSummary()
    // A period other than 'session' and 'today' is answered with getSummary(), so a new value
    // gives that summary rather than an error.
    return period === 'today' ? creditTracker.getTodaySummary() : creditTracker.getSummary()
  })
  answer('dori:get-usage-entries', (count) => creditTracker.getRecentEntries(count))
  answer('tarvio:telemetry-get-agent-tokens', (agentId) =>
    getAgentTokenSummary(creditTracker.getEntries(), agentId, now()),
  )
  answer('tarvio:telemetry-export-agent-tokens-csv', (agentId) => buildUsageCsv(creditTracker.getEntries(), agentId))
}
