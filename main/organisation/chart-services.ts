/** What the parts of the organisation work with. */
import type { AgentConfig } from '../agents/agent-config.ts'
import type { AgentRecords } from '../agents/manager/record/agent-records.ts'
import type { ChannelSeeder } from '../channels/index.ts'
import type { OrganisationMemories } from '../memory/index.ts'
import type { AgentBoard } from './agent-board.ts'
import type { OrgFiles } from './chart/org-files.ts'
import type { DepartmentRegistry } from './department-registry.ts'
import type { Sections } from './sections.ts'

/** An agent of the agent manager, with its live record. */
export type ChartAgent = { readonly config: AgentConfig; save(): void }

export type ChartServices = {
  orgFiles: OrgFiles
  sections: Sections
  agentBoard: AgentBoard
  departmentRegistry: DepartmentRegistry
  locateAccountFolder: () => string
  /** A function, because the agent manager needs the organisation in turn. */
  agentManager: () => {
    agents: Iterable<ChartAgent> & { get(agentId: string): ChartAgent | undefined }
    records: Pick<AgentRecords, 'createAgent' | 'saveMoved'>
    deleteAgent(agentId: string): void
    broadcastStatus(): void
  }
  channelSeeder: () => Pick<
    ChannelSeeder,
    | 'ensureMainForOrg'
    | 'ensureDivisionChannel'
    | 'onAgentMoved'
    | 'onDivisionCreated'
    | 'onDivisionRenamed'
    | 'onDivisionDeleted'
    | 'onOrgDeleted'
    | 'onDepartmentMoved'
  >
  organisationMemories: Pick<OrganisationMemories, 'moveAgentMemories'>
  now: () => number
  log: (message: string) => void
}
