/** Agents that the user brings in from a repository on GitHub. */
import type { AgentSpec, AgentSpecImportResult, AgentSpecValidation } from './agent-specs.ts'
import type { Result } from './result.ts'

export type GitHubImportFailure = 'validation' | 'rate-limit' | 'not-found' | 'auth' | 'network' | 'unknown'

export type GitHubImportStatus =
  | { state: 'parsing'; url: string }
  | { state: 'fetching'; owner: string; repo: string; ref: string }
  | { state: 'extracting' | 'discovering' }
  | { state: 'discovered'; skillNames: string[]; sopNames: string[] }
  | { state: 'importing'; agentName: string }
  | { state: 'done'; agentId: string; agentName: string; skillCount: number; sopCount: number; warnings: string[] }
  | { state: 'error'; message: string; code: GitHubImportFailure }

/** A skill that the agent has improved itself; the import replaces it only with this token. */
export type SkillConflict = {
  skillName: string
  evolvedAt: number | null
  existingVersion: string | null
  confirmationToken: string
}

export type GitHubImportResult = AgentSpecImportResult & {
  skillCount: number
  sopCount: number
  warnings: string[]
  needsConfirmation?: true
  conflicts?: SkillConflict[]
}

export type DiscoveredSkill = { name: string; description: string; path: string }

export type DiscoveredAgent = {
  id: string
  name: string
  description: string
  /** The first folder of its path; empty at the top of the repository. */
  folder: string
  /** Of its file, or of its folder when that has a manifest. */
  path: string
  source: 'native-manifest' | 'plugin-bundle' | 'flat-agents' | 'frontmatter-md'
  color?: string
  emoji?: string
  skills?: DiscoveredSkill[]
}

export type DiscoveredTeam = {
  url: string
  ref: string
  totalFilesScanned: number
  agents: DiscoveredAgent[]
  warnings: string[]
  /** Of a repository that has skills but no agents. */
  skillCount?: number
}

export type TeamImportDestination =
  | { kind: 'existing-department'; departmentId: string }
  | { kind: 'create-named'; name: string }
  | { kind: 'create-from-folders' }

export type TeamImportResult = {
  imported: { discoveredId: string; agentId: string; name: string; department: string }[]
  failed: { discoveredId: string; name: string; error: string }[]
}

export type GitHubTeamImportStatus =
  | { phase: 'discovering' }
  | { phase: 'importing'; agentName: string; index: number; total: number }
  | { phase: 'done'; result: TeamImportResult }
  | { phase: 'error'; message: string }

/** Without a token of its own, a request goes with the stored one. */
export type GitHubAccess = { token?: string; useStoredToken?: boolean }
export type GitHubImportRequest = GitHubAccess & { url: string; confirmationTokens?: Record<string, string> }
export type DiscoveryRequest = GitHubAccess & { url: string; ref?: string }
export type TeamImportRequest = DiscoveryRequest & { selectedAgentIds: string[]; destination: TeamImportDestination }

export type ReimportResult = Result<{
  newAgentId: string
  newAgentName: string
  /** Fetched anew, not from the stored spec. */
  latest: boolean
  sourceUrl?: string | undefined
  missingConnectors: string[]
}> & {
  /** The stored spec could be imported instead. */
  canFallback?: boolean
  missingConnectors?: string[]
}

export type AgentImportRequests = {
  'tarvio:agent-marketplace-validate': (request: { config: unknown }) => AgentSpecValidation
  'tarvio:agent-marketplace-import': (request: {
    config: unknown
    allowMissingConnectors?: boolean
  }) => AgentSpecImportResult
  'tarvio:agent-marketplace-reimport': (request: {
    agentId: string
    useCached?: boolean
    githubToken?: string
    useStoredToken?: boolean
  }) => ReimportResult
  'tarvio:agent-marketplace-export': (request: { agentId: string }) => Result<{ config: AgentSpec }>
  'tarvio:agent-github-import': (request: GitHubImportRequest) => GitHubImportResult
  'tarvio:agent-github-discover': (request: DiscoveryRequest) => DiscoveredTeam
  'tarvio:agent-github-team-import': (request: TeamImportRequest) => TeamImportResult
  'tarvio:settings-github-token-set': (request: { token: string }) => { ok: true }
  'tarvio:settings-github-token-has': () => { hasToken: boolean }
  'tarvio:settings-github-token-clear': () => { ok: true }
}

export type AgentImportPushes = {
  'tarvio:agent-github-import-status': [status: GitHubImportStatus]
  'tarvio:agent-github-team-import-status': [status: GitHubTeamImportStatus]
}
