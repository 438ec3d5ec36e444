/*
 * Links the page's requests for run traces to the store, whose results are handed back unchanged.
 */
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { CuaTraceStore } from './trace-store.ts'

export function answerTraceRequests(answer: AnswerRequest, traceStore: CuaTraceStore): void {
  // A default parameter takes effect for undefined but not for null, so null is turned into
  // undefined here and below.
  answer('dori:list-cua-traces', (limit) => traceStore.list(limit ?? undefined))
  answer('dori:get-agent-cua-traces', (agentId, limit) => traceStore.listByAgent(agentId, limit ?? undefined))
  answer('dori:get-agent-cua-trace-analytics', (agentId, limit) =>
    traceStore.analyticsByAgent(agentId, limit ?? undefined),
  )
  answer('dori:get-cua-trace', (id) => traceStore.read(id))
  answer('dori:get-cua-trace-analytics', (limit) => traceStore.analytics(limit ?? undefined))
}
