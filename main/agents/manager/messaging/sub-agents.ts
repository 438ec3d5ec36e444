/** Agents hire helpers and let them go. Answers are sentences for the model that has asked. */
import { cpSync, existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { AgentConfig } from '../../agent-config.ts'
import type { LoadedAgents } from '../loaded-agents.ts'
import type { AgentRecords } from '../record/agent-records.ts'

/**
 * The refusal in hireSubAgent spells this number out, so the two must change together.
 */
const MAX_HIRED = 3

export type SubAgentSpec = {
  name: string
  description: string
  specialty: string
  model: string
  systemPrompt: string
  schedule?: string
}

type Dependencies = {
  agents: LoadedAgents
  createAgent: AgentRecords['createAgent']
  deleteAgent: (agentId: string) => void
}

export class SubAgents {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async hireSubAgent(hirerId: string, spec: SubAgentSpec): Promise<string> {
    const { agents, createAgent } = this.#dependencies
    const hirer = agents.get(hirerId)
    if (!hirer) return 'Error: Hiring agent not found'
    const { config } = hirer
    // createdBy is set on each agent hired below, which keeps hiring to one level.
    if (config.createdBy) return 'Error: Hired agents cannot hire sub-agents'
    const hireCount = config.hireCount ?? 0
    if (hireCount >= MAX_HIRED) return 'Error: Maximum of 3 hired sub-agents reached'

    // Counted at once: several may be asked for at the same time.
    config.hireCount = hireCount + 1
    try {
      const { name } = await createAgent({
        name: spec.name,
        role: spec.description,
        goal: spec.systemPrompt,
        model: spec.model,
        schedule: spec.schedule,
        sectionId: config.sectionId,
        orgId: config.orgId,
        divisionId: config.divisionId,
        spawnedBy: 'agent',
        spawnedByName: config.name,
        parentAgentId: hirerId,
        generation: (config.generation ?? 0) + 1, // without a limit: it begins only when it is asked to
        createdBy: hirerId,
        specialty: spec.specialty,
      })
      // Uses the name that createAgent answers, not the one asked for.
      return `Successfully hired ${name}`
    } catch (error) {
      // Gives the place back, so a failed creation does not use up one of the three.
      forgetHired(config)
      throw error
    } finally {
      // Runs after success and failure alike, once the count is settled, so the saved record
      // matches the one in memory.
      hirer.save()
    }
  }

  fireSubAgent(hirerId: string, name: string): string {
    const { agents, deleteAgent } = this.#dependencies
    // Name and id must match exactly here, with no trimming and no change of case.
    const namesakes = [...agents].filter(({ config }) => config.name === name || config.id === name)
    const hired = namesakes.filter(({ config }) => config.createdBy === hirerId)
    // Agents hired by the asker come first. The default, some other namesake, only serves to
    // answer "did not hire" below instead of "not found".
    const [agent = namesakes[0], another] = hired
    if (!agent) return `Error: No agent named "${name}" found`
    if (another) {
      const ids = hired.map(({ config }) => config.id).join(', ')
      return `Error: You have hired several agents named "${name}": ${ids}. Give the id in place of the name.`
    }
    const { agentDir, config } = agent
    if (config.createdBy !== hirerId) return 'Error: Cannot fire an agent you did not hire'
    const memory = join(agentDir, 'memory')
    if (existsSync(memory)) {
      // Copied before the deletion: if copying throws, the agent stays. For a folder agents/a1 the
      // memory goes to agents/.archived/a1/memory.
      cpSync(memory, join(dirname(agentDir), '.archived', config.id, 'memory'), { recursive: true })
    }
    deleteAgent(config.id)
    return `${name} has been removed from the team`
  }
}

/** One of those whom the agent has hired is gone, whoever has deleted it. */
export function forgetHired(hirer: AgentConfig): void {
  // A missing count is read as 1 and so becomes 0, and the count never falls below 0. Nothing is
  // saved here; that is left to the caller, as in hireSubAgent.
  hirer.hireCount = Math.max(0, (hirer.hireCount ?? 1) - 1)
}
