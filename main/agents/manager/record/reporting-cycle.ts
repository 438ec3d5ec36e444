/*
 * Climbs from the proposed parent through each parentAgentId and reports a cycle as soon as an
 * agent turns up twice.
 */
import type { LoadedAgents } from '../loaded-agents.ts'

const MAX_STEPS = 50

/** Whether the agent would in the end report to itself. */
export function wouldCreateAgentCycle(agentId: string, parentId: string, agents: LoadedAgents): boolean {
  // Starts with the agent itself, so naming it as its own parent counts.
  const seen = new Set([agentId])
  let above: string | undefined = parentId
  for (let step = 0; above && step < MAX_STEPS; step++) {
    if (seen.has(above)) return true
    seen.add(above)
    above = agents.get(above)?.config.parentAgentId
  }
  return false
}

export const CYCLE_ERROR = 'Cannot set parent: would create a reporting cycle'
