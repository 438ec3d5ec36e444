export const SYNC_KINDS = ['chats', 'messages', 'agents', 'skills', 'memories', 'settings'] as const
export type SyncKind = (typeof SYNC_KINDS)[number]

/** Whether this device's data was uploaded once. With a version alone, that has begun. */
export type SyncMigrationState = {
  migrated: boolean
  migratedAt?: number | undefined
  version?: number | undefined
}

/** An agent, as the user's cloud keeps it. Times are in milliseconds. */
export type AgentSyncRow = {
  agent_id: string
  name: string
  role: string | null
  system_prompt: string | null
  model: string | null
  /** JSON, as is `config`. */
  permissions: string | null
  config: string | null
  created_at: number
  updated_at: number
  deleted_at: number | null
}

export type SyncRequests = {
  /** Whose data the pages show; null while nobody is signed in. */
  'sync:user-id': () => string | null
  'sync:device-id-get': () => { id: string | null }
  'sync:device-id-set': (id: string) => { ok: boolean }
  'sync:migration-state-get': () => SyncMigrationState | null
  'sync:migration-state-set': (state: SyncMigrationState) => { ok: boolean }
  'sync:run-migration': () => { ok: boolean; error?: string }
  'sync:app-version': () => string
  'sync:get-all-agents-for-migration': () => AgentSyncRow[]
  /** A row that this device has sent itself only brings its new time. Answers how this device would send the agent now. */
  'sync:apply-agent': (row: unknown, wasSentFromHere?: boolean) => { ok: boolean; agent?: AgentSyncRow | undefined }
  'sync:apply-memory': (row: unknown) => { ok: boolean }
  /** Whether this computer is the first of the user's to begin what `sync:run-due` has told of. */
  'sync:answer-run-due': (agentId: string, slot: number, isFirst: boolean) => void
  'sync:state-get-all-last-seen': () => Partial<Record<SyncKind, number>>
  'sync:state-get-last-seen': (kind: SyncKind) => number
  'sync:state-set-last-seen': (kind: SyncKind, value: number) => { ok: boolean }
}

export type SyncPushes = {
  'sync:run-migration-request': []
  /** An agent is about to work by its schedule; the slot is the time for which it was planned. */
  'sync:run-due': [run: { agentId: string; slot: number }]
  'sync:run-failed': [run: { agentId: string }]
  'sync:push-agent': [change: { op: 'create' | 'update' | 'delete'; agent: AgentSyncRow }]
  'sync:push-agent-deletion': [deletion: { agentId: string; deletedAt: number }]
}
