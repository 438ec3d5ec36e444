import { errorMessage } from '../../../../window-bridge/result.ts'
import type { MemoryService } from '../../../memory/index.ts'
import type { AgentParts } from './agent-parts.ts'

/** Those of the agent's organisation. null when they can't be opened. Once its account was left, they would be those of the next one. */
export function openMemories({ agent, services, closing }: AgentParts): MemoryService | null {
  if (closing.aborted) return null
  try {
    return services.organisationMemories.getMemoryServiceForOrg(agent.config.orgId)
  } catch (error) {
    services.log(`[${agent.config.name}] no memories: ${errorMessage(error)}`)
    return null
  }
}
