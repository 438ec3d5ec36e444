/**
 * The user corrects and deletes what agents have noted, among their files and on the memory page. Each note has its line in a list
 * and a mirror among the memories, and these follow: otherwise the agent would still be told what the user has put right.
 */
import { join } from 'node:path'
import type { MemoryEntry } from '../../../window-bridge/memory.ts'
import { FileMemory, type MemorySync, type OrganisationMemories } from '../../memory/index.ts'
import type { AgentManager } from '../manager/agent-manager.ts'
import { forgetMirrors, noteOfMirror } from '../note-mirrors.ts'

const FOLDER = 'memory'

type Dependencies = {
  agentManager: Pick<AgentManager, 'getAgentConfig'>
  organisationMemories: Pick<OrganisationMemories, 'getMemoryServiceForOrg'>
  memorySync: MemorySync
  locateAgentsFolder: () => string
  now: () => number
}

export class EditedNotes {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** `path` was written, deleted or moved in the agent's folder. */
  followFile(agentId: string, path: string): void {
    const { agentManager, organisationMemories } = this.#dependencies
    const [folder, filename = '', ...deeper] = path.split(/[\\/]/).filter(Boolean)
    const agent = agentManager.getAgentConfig(agentId)
    if (!agent || folder !== FOLDER || deeper.length > 0 || !/^$|\.md$/.test(filename)) return
    forgetMirrors(filename, agentId, organisationMemories.getMemoryServiceForOrg(agent.orgId))
    if (filename) this.#openNotes(agentId).noteEdited(filename)
  }

  followMemory({ scope, scopeId: agentId, key, value }: MemoryEntry): void {
    const filename = scope === 'agent' && noteOfMirror(key)
    if (!filename || !this.#dependencies.agentManager.getAgentConfig(agentId)) return
    this.#openNotes(agentId).correct(filename, value)
  }

  #openNotes(agentId: string): FileMemory {
    const { memorySync, locateAgentsFolder, now } = this.#dependencies
    return new FileMemory({ dir: join(locateAgentsFolder(), agentId, FOLDER), memorySync, now })
  }
}
