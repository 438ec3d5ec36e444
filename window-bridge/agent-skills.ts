/** The skills of an agent: procedures that it loads when a task asks for them, and may correct itself. */

/** Who wrote the skill as it stands: the user, an import, or the agent itself. */
export type SkillOrigin = 'user' | 'imported' | 'evolved'

export type AgentSkillRecord = {
  /** The file name without its ending. */
  name: string
  filename: string
  description: string
  /** The whole file. */
  content: string
  /** The text after the header. */
  body: string
  /** In bytes. */
  size: number
  modifiedAt: number
  filePath: string
  version?: string
  origin?: SkillOrigin
  evolvedAt?: number
  parent?: string
}

/** An earlier text of a skill. */
export type SkillHistoryVersion = { version: number; path: string; mtimeMs: number }

export type SkillChangelogEntry = {
  id: string
  timestamp: number
  agentId: string
  /** The run in which the agent made the change; null for changes by the user and by imports. */
  runId: string | null
  /** As whoever made the change has named it. */
  skill: string
  action: 'create' | 'edit' | 'patch' | 'delete' | 'rollback' | 'blocked-by-scan'
  rationale: string
  oldSha256: string | null
  newSha256: string | null
  /** Of the copy of what stood there before. */
  historyVersion: number | null
  /** What has refused a change that was blocked. */
  scanRule: string | null
}

export type ListedSkillChange = SkillChangelogEntry & {
  /** Under which the skill is listed, or was. */
  storedName: string
}

export type GuardedWriteResult =
  /** `skill` is null when the text was written but its header cannot be read. */
  | { ok: true; skill: AgentSkillRecord | null }
  /** The agent has written the skill last. The token lets the same save pass once. */
  | {
      ok: false
      needsConfirmation: true
      existingOrigin: 'evolved'
      evolvedAt: number | null
      existingVersion: string | null
      confirmationToken: string
    }
  | {
      ok: false
      needsConfirmation?: never
      error: 'invalid_input' | 'history_copy_failed' | 'write_failed'
      detail: string
    }

export type SkillRollbackResult =
  | { ok: true; rolledBackToVersion: number; newHistoryVersion: number | null; changelogId: string }
  | { ok: false; error: 'history_version_not_found' }
  | { ok: false; error: 'history_copy_failed' | 'rollback_write_failed'; detail: string }

/** What brings a text that is to replace a skill. */
export type SkillWriteSource = 'user-edit' | 'github-reimport'

export type AgentSkillRequests = {
  'tarvio:list-agent-skills': (agentId: string) => AgentSkillRecord[]
  'tarvio:add-agent-skill': (agentId: string, name: string, content: string) => AgentSkillRecord | null
  'tarvio:update-agent-skill': (agentId: string, name: string, content: string) => AgentSkillRecord | null
  'tarvio:remove-agent-skill': (agentId: string, name: string) => boolean
  'skill-evolution:list-recent-changes': (agentId: string, limit?: number) => ListedSkillChange[]
  'skill-evolution:get-skill-history': (agentId: string, skill: string) => SkillHistoryVersion[]
  'skill-evolution:rollback': (agentId: string, skill: string, version: number) => SkillRollbackResult
  'skill-evolution:guarded-write': (
    agentId: string,
    name: string,
    content: string,
    source?: SkillWriteSource,
    confirmationToken?: string,
  ) => GuardedWriteResult
}
