/**
 * The user changes and deletes the notes of agents by hand. The list of them and what mirrors them follow: otherwise the agent
 * would still be told what the user has put right.
 */
import { join } from 'node:path'
import { FileMemory, type MemorySync, type OrganisationMemories } from '../../memory/index.ts'
import type { AgentManager } from '../manager/agent-manager.ts'
import { forgetMirrors } from '../note-mirrors.ts'

type Dependencies = {
  agentManager: Pick<AgentManager, 'getAgentConfig'>
  organisationMemories: Pick<OrganisationMemories, 'getMemoryServiceForOrg'>
  memorySync: MemorySync
  locateAgentsFolder: () => string
  now: () => number
}

export function followEditedNote(agentId: string, path: string, dependencies: Dependencies): void {
  const { agentManager, organisationMemories, memorySync, locateAgentsFolder, now } = dependencies
  const [folder, filename = '', ...deeper] = path.split(/[\\/]/).filter(Boolean)
  const agent = agentManager.getAgentConfig(agentId)
  if (!agent || folder !== 'memory' || deeper.length > 0 || !/^$|\.md$/.test(filename)) return
  forgetMirrors(filename, agentId, organisationMemories.getMemoryServiceForOrg(agent.orgId))
  if (filename) {
    new FileMemory({ dir: join(locateAgentsFolder(), agentId, folder), memorySync, now }).noteEdited(filename)
  }
}
