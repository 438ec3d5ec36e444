/** What Tarvio remembers, as the pages and the main process pass it to each other. */

/** Whose memory it is. Each scope has files of its own; `global` and `user` have exactly one. */
export type MemoryScope = 'agent' | 'department' | 'section' | 'global' | 'user'

/** Names one memory file. */
export type ScopeInstance = { scope: MemoryScope; scopeId: string }

/** Times are milliseconds since the epoch. */
export type MemoryEntry = {
  /** New at every write; only the key names a memory for good. */
  id: string
  key: string
  value: string
  scope: MemoryScope
  scopeId: string
  createdBy: string
  createdAt: number
  updatedAt: number
  tags: string[] | null
  expiresAt: number | null
  recallCount: number
  lastReadAt: number | null
}

export type MemoryGraph = { nodes: MemoryGraphNode[]; edges: MemoryGraphEdge[] }

export type MemoryGraphNode = {
  /** `<scope>:<scopeId>:<key>` */
  id: string
  title: string
  scope: MemoryScope
  scopeId: string
  key: string
  tags: string[] | null
  updatedAt: number
  /** The number of resolved links at the node. */
  degree: number
  qualityScore: number
}

export type MemoryGraphEdge = {
  source: string
  /** A node's id when resolved, else the title as it was written. */
  target: string
  resolved: boolean
  weight: number
  coActivations: number
}

/** A markdown note that was written or deleted, for the cloud copy. Secrets in its texts are masked. */
export type MemorySyncRecord = {
  memory_id: string
  kind: 'preference' | 'episode' | 'note' | 'fact'
  content: string
  metadata: { filename: string; name?: string; description?: string; type?: string }
  created_at: number
  updated_at: number
  /** Only on deletions. */
  deleted_at?: number
}

export type MemoryPushes = {
  'sync:push-memory': [record: MemorySyncRecord]
}
