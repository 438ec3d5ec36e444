/** The organisation chart: organisations hold divisions, these hold departments, and there agents work under managers. */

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
