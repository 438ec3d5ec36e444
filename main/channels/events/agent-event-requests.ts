/*
 * Answers the pages' requests for stored events, the latest of all agents or those of one agent,
 * after turning the limit into a whole number from 0 up: 2.7 becomes 2, and -5 becomes 0.
 */
import type { AgentBusEvent } from '../../../window-bridge/agent-events.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isNumber } from '../../../window-bridge/shapes.ts'
import type { AnswerRequest } from '../../app/page-calls.ts'
import type { AgentEventBuses } from './agent-event-buses.ts'

/** What is no number leaves the choice to the bus. */
const countOf = (limit: unknown) =>
  isNumber(limit) && Number.isFinite(limit) ? Math.max(0, Math.floor(limit)) : undefined

export function answerAgentEventRequests(answer: AnswerRequest, buses: AgentEventBuses): void {
  answer('dori:agent-events-list', (limit) => orError(() => buses.getAgentEventBus().getRecent(countOf(limit))))
  answer('dori:agent-events-history', (agentId, limit) =>
    orError(() => buses.getAgentEventBus().getHistory(agentId, countOf(limit))),
  )
}

/**
 * Takes a function, so that a failure to get the bus is also answered as an error.
 */
function orError(read: () => AgentBusEvent[]): AgentBusEvent[] | { error: string } {
  try {
    return read()
  } catch (error) {
    return { error: errorMessage(error) }
  }
}
