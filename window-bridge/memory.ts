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

/**
 * The same graph in lists side by side, as it crosses to a page: JSON, packed with gzip and written in base64. Of 100,000
 * memories, whatever is larger or has to be taken apart on the way would hold up the main process and the page.
 */
export type PackedMemoryGraph = string
export type MemoryGraphTable = {
  files: ScopeInstance[]
  nodes: {
    /** The place of its scope file in `files`. */
    file: number[]
    key: string[]
    title: string[]
    updatedAt: number[]
    degree: number[]
    qualityScore: number[]
  }
  /** What else edges lead to or start from: titles without a memory, and ids of memories that the graph leaves out. */
  others: string[]
  edges: {
    /** The place of a node or, counted on from there, of a name in `others`. */
    source: number[]
    target: number[]
    resolved: (0 | 1)[]
    weight: number[]
  }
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

/** What is weak in the memories of one scope. Times are milliseconds since the epoch; `title` is the key. */
export type MemoryLintReport = {
  /** Without any link. */
  orphans: MemoryLintItem[]
  /** Links to memories that do not exist; `sourceCount` links have the same title. */
  unresolved: { source: string; targetTitle: string; sourceCount: number }[]
  stale: (MemoryLintItem & { daysOld: number })[]
  /** Pairs that say nearly the same. */
  duplicates: { a: MemoryLintItem; b: MemoryLintItem; similarity: number }[]
  note: string
  timeMs: number
}
export type MemoryLintItem = { key: string; title: string; updatedAt: number }

/** Links that were found between memories, with each scope file's share. */
export type CrossRefReport = { totalCreated: number; perScope: (ScopeInstance & { created: number })[] }

type MemoryName = ScopeInstance & { key: string }

export type MemoryRequests = {
  'dori:import-memory-text': (text: string) => { success: boolean; sectionsImported: number }
  'dori:memory-write': (key: string, value: string) => { saved: true; key: string }
  'dori:memory-search': (query: string) => { entry: MemoryEntry; rank: number }[]
  'tarvio:memory-graph': (options?: { scope?: MemoryScope }) => PackedMemoryGraph
  'tarvio:memory-graph-node': (memory: MemoryName) => MemoryEntry | null
  'tarvio:memory-lint': () => MemoryLintReport
  /** Makes a page for a title that links name already. `created` is false when there is one. */
  'tarvio:memory-create-frontier': (
    page: { title: string } & Partial<ScopeInstance>,
  ) => MemoryName & { created: boolean; entry: MemoryEntry }
  /** Without `tags` the memory keeps its own. */
  'tarvio:memory-update': (memory: MemoryName & { value: string; tags?: string[] }) => MemoryEntry
  /** "all", or nothing, stands for every scope or scope id. */
  'tarvio:memory-staging-list': (which?: { scope?: MemoryScope | 'all'; scopeId?: string }) => MemoryEntry[]
  'tarvio:memory-synthesize-crossrefs': () => CrossRefReport
}

export type MemoryPushes = {
  'sync:push-memory': [record: MemorySyncRecord]
}
