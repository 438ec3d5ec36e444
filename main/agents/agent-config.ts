/** What the user, other agents and the app have set for an agent, and how it stands. The file `config.json` of its folder. */
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { AgentAdapterType } from '../providers/agent-models.ts'

export type AgentStatus = AgentStatusRow['status']

export type AgentConfig = {
  id: string
  name: string
  /** What it is there for, in free words. */
  role: string
  /** One of the known roles, such as `cto`. */
  agentRole?: string
  adapterType?: AgentAdapterType
  model: string
  /** Nobody has chosen its model, so that it goes on with another while that one can't work, as after a change of keys. */
  hasUsualModel?: boolean
  /** A cron expression in local time. */
  schedule?: string
  triggers: AgentTrigger[]
  /** Names of tools. */
  tools: { allow: string[]; deny: string[]; requireApproval: string[] }
  budget: AgentBudget
  status: AgentStatus
  createdAt: number
  updatedAt?: number
  failCount: number
  category: string
  color: string
  /** Where the pages list it. */
  sectionId: string
  /** Of the chart, also after a restart: by it an agent finds the procedures, memories and messages of its department. */
  departmentId: string
  divisionId: string
  orgId: string
  /** What it has on the user's other devices and can't have here, as the cloud is to know it. */
  elsewhere?: Partial<
    Pick<AgentConfig, 'orgId' | 'divisionId' | 'departmentId' | 'sectionId' | 'model' | 'adapterType'>
  >
  /** Another computer of the user has its files and memories. */
  isFromElsewhere?: boolean
  spawnedBy: 'user' | 'agent'
  spawnedByName?: string
  /** The agent that it reports to. */
  parentAgentId?: string
  /** 1 when an agent has made it for a part of its own work, 2 when that one was made so itself. */
  generation?: number
  goal?: string
  promptToFollow?: string
  workspace?: { projectPath?: string; repoUrl?: string; branch?: string }
  browserContextId: string
  isManager: boolean
  permissions: AgentPermissions
  /** Of an imported agent, as are the next four. */
  systemPrompt?: string
  description?: string
  author?: string
  version?: string
  importedFromUrl?: string
  frequencyMode?: 'on_demand' | 'on_schedule' | 'on_agent_done'
  /** While it holds a manager's seat and has no schedule. */
  cronPaused?: boolean
  heartbeat?: { enabled: boolean; intervalMs: number }
  /** The agent that hired it. */
  createdBy?: string
  specialty?: string
  /** How many others it has hired. */
  hireCount?: number
  /** Of a coding CLI. */
  completedRunCount?: number
  lastRunAt?: number
  /** By which each output is judged. */
  verificationPrompt?: string
  /** False when it shall not be told what the user has talked about before. */
  retrieveUserMemory?: boolean
}

export type AgentTrigger = {
  id: string
  type: 'cron' | 'agent_completion' | 'file_watch' | 'webhook' | 'agent_message' | 'mcp'
  enabled: boolean
  config: Record<string, unknown>
}

export type AgentBudget = {
  perTurnTokens: number
  perSessionTokens: number
  perDayTokens: number
  /** On the UTC day `lastResetDate`, written as 2026-01-31. */
  tokensUsedToday: number
  /** In the latest run. */
  tokensUsedSession: number
  lastResetDate: string
}

export type AgentPermissions = {
  canSpawnAgents: boolean
  canDeleteAgents: boolean
  canAccessBrowser: boolean
  canAccessFilesystem: boolean
  approvalRequired: boolean
}
