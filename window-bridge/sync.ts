type SyncKind = 'chats' | 'messages' | 'agents' | 'skills' | 'memories' | 'settings'

/** Whether this device's data was uploaded once. */
export type SyncMigrationState = { migrated: boolean; migratedAt?: number; version?: number }

export type SyncRequests = {
  'sync:device-id-get': () => { id: string | null }
  'sync:device-id-set': (id: string) => { ok: boolean }
  'sync:migration-state-get': () => SyncMigrationState | null
  'sync:migration-state-set': (state: SyncMigrationState) => { ok: boolean }
  'sync:run-migration': () => { ok: boolean; error?: string }
  'sync:app-version': () => string
  'sync:get-all-agents-for-migration': () => unknown[]
  'sync:apply-agent': (row: unknown) => { ok: boolean }
  'sync:apply-memory': (row: unknown) => { ok: boolean }
  'sync:state-get-all-last-seen': () => Partial<Record<SyncKind, number>>
  'sync:state-get-last-seen': (kind: SyncKind) => number
  'sync:state-set-last-seen': (kind: SyncKind, value: number) => { ok: boolean }
}

export type SyncPushes = {
  'sync:run-migration-request': []
  'sync:push-agent': [change: { op: string; agent: unknown }]
  'sync:push-agent-deletion': [deletion: { agentId: string; deletedAt: number }]
}
