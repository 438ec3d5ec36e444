/** An agent as it travels between installations, catalogues and repositories. */
import type { Result } from './result.ts'

export const AGENT_SPEC_FORMAT = 'tarvio-agent-v1'

export type NamedText = { name: string; content: string }

export type AgentSpec = {
  format: typeof AGENT_SPEC_FORMAT
  name: string
  role: string
  description?: string
  author?: string
  version?: string
  /** A department's name. */
  department?: string
  goal?: string
  systemPrompt?: string
  /** Names of those that it may use. */
  tools?: string[]
  requiredConnectors?: string[]
  /** A cron expression, or words such as "daily". */
  schedule?: string
  permissions?: AgentSpecPermissions
  tokenBudget?: { daily: number }
  tags?: string[]
  /** What it has learned. */
  playbook?: AgentSpecLesson[]
  skillFiles?: NamedText[]
  sopFiles?: NamedText[]
}

export type AgentSpecPermissions = Record<
  'canSpawnAgents' | 'canAccessBrowser' | 'canAccessFilesystem' | 'approvalRequired',
  boolean
>

export type AgentSpecLesson = {
  pattern: string
  success: boolean
  toolsUsed?: string[]
  taskSummary?: string
  id?: string
  timestamp?: number
  tokenCost?: number
}

export type AgentSpecValidation = { ok: boolean; missingConnectors: string[]; errors: string[] }

/** Of an import that found connectors missing, their ids stand in the answer whether or not it went on. */
export type AgentSpecImportResult = { missingConnectors: string[] } & Result<{
  agentId: string
  agentName: string
  department: string
}>
