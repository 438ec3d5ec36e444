import type { AgentConfig } from '../../agent-config.ts'

const MAX_GENERATIONS = 2

/** An agent that passes its whole task on, as its children do, would fill the organisation within a minute, at the user's cost. */
export function nextGeneration({ generation = 0 }: AgentConfig): number {
  if (generation >= MAX_GENERATIONS) throw new Error('You were made by a child agent yourself. Do the work.')
  return generation + 1
}
