/** The organisation chart: organisations hold divisions, these hold departments, and there agents work under managers. */
import { isText, listOf, recordOf } from './shapes.ts'

export const DEFAULT_ORG_ID = 'default-org'

export type OrgRecord = {
  id: string
  name: string
  createdAt: number
  isDefault?: true
  templateId?: string
  /** The three seats of an organisation; absent or null while nobody holds them. */
  ownerAgentId?: string | null
  strategyLeadAgentId?: string | null
  deliveryLeadAgentId?: string | null
}

export type DivisionLead = 'strategy' | 'delivery'

export type DivisionRecord = {
  id: string
  name: string
  orgId?: string
  position?: number
  /** The lead's seat to which the division answers. */
  leadId?: DivisionLead | null
  /** The Chief. */
  managerId?: string | null
  /** The place of the template that it fills. */
  templateSlot?: string
  color?: string
  powerups?: object
  createdAt?: number
}

export type DepartmentRecord = {
  id: string
  name: string
  divisionId: string
  orgId: string
  position?: number
  description?: string
  managerId?: string | null
  /** The workers, as the board shows them. */
  agentIds?: string[]
  workerLayout?: 'stack' | 'peers'
  templateSlot?: string
  sharedMemory?: unknown[]
  tokenBudget?: { daily: number; spent: number; lastReset: string }
  roomletRoomId?: null
  createdAt?: number
}

/** Where the pages list an agent. A division and a department each have one of their id. */
export type SectionRecord = {
  id: string
  name: string
  agentIds: string[]
  powerups: SectionPowerups
  createdAt: number
}

/** Of all these, only the MCP servers have an effect. */
export type SectionPowerups = {
  connectors: string[]
  tools: string[]
  model: string
  budgetPerDay: number
  budgetUsedToday: number
  lastResetDate: string
  approvalRequired: string[]
  memoryScope: string
  mcpServers: SectionMcpServer[]
}

export type SectionMcpServer = { name: string; url: string; headers?: Record<string, string>; enabled: boolean }

/** The board on which the pages show the agents as cards. */
export type BoardConfig = { columns: BoardColumn[] }
export type BoardColumn = { id: string; name: string; agentIds: string[] }

export const isBoardConfig = recordOf<BoardConfig>({
  columns: listOf(recordOf<BoardColumn>({ id: isText, name: isText, agentIds: listOf(isText) })),
})

/** A department of the flat list that is older than the chart. */
export type RegistryDepartment = {
  id: string
  name: string
  description: string
  managerId: string | null
  agentIds: string[]
  sharedMemory: unknown[]
  /** `lastReset` is a UTC day, written as 2026-01-31. */
  tokenBudget: { daily: number; spent: number; lastReset: string }
  color: string
  roomletRoomId: string | null
  createdAt: string
}
