/**
 * The one way to the memories of an organisation or of the main chat: writes, reads, lists, tags, archives and searches
 * them, and keeps the links between them in step with every write.
 */
import type { DatabaseSync } from 'node:sqlite'
import type { MemoryEntry, MemoryGraph, MemoryScope, ScopeInstance } from '../../window-bridge/memory.ts'

/** A lower rank is the better hit, in both kinds of search. */
export type MemorySearchResult = { entry: MemoryEntry; rank: number }

export type MemorySearchOptions = {
  /** Finds by meaning as well as by words. */
  semantic?: boolean
  /** Only together: the one file to search. */
  scope?: MemoryScope
  scopeId?: string
  accessibleScopes?: ScopeInstance[]
  limit?: number
  tags?: string[]
}

/** Which kind of work made a link. */
export type EdgePhase = 'wikilink' | 'co-activation' | 'cross-ref' | 'import-llm'

export type EmbedText = (text: string) => Promise<number[]>

type Dependencies = {
  /** The folder that holds the scope files. */
  baseDir: string
  embedFn?: EmbedText
  now: () => number
  log: (message: string) => void
}

export class MemoryService {
  readonly baseDir: string

  constructor(dependencies: Dependencies) {
    this.baseDir = dependencies.baseDir
  }

  set(
    _scope: MemoryScope,
    _scopeId: string,
    _key: string,
    _value: string,
    _options: { createdBy: string; tags?: string[] | null; expiresAt?: number | null },
  ): MemoryEntry {
    throw new Error('memory is not built yet')
  }

  /** Counts as a recall. */
  get(_scope: MemoryScope, _scopeId: string, _key: string): MemoryEntry | null {
    throw new Error('memory is not built yet')
  }

  delete(_scope: MemoryScope, _scopeId: string, _key: string): boolean {
    throw new Error('memory is not built yet')
  }

  /** The newest first. */
  list(_scope: MemoryScope, _scopeId: string, _options?: { prefix?: string; limit?: number }): MemoryEntry[] {
    throw new Error('memory is not built yet')
  }

  search(query: string, options: MemorySearchOptions & { semantic: true }): Promise<MemorySearchResult[]>
  search(query: string, options?: MemorySearchOptions & { semantic?: false }): MemorySearchResult[]
  search(query: string, options?: MemorySearchOptions): MemorySearchResult[] | Promise<MemorySearchResult[]>
  search(): MemorySearchResult[] | Promise<MemorySearchResult[]> {
    throw new Error('memory is not built yet')
  }

  getGraph(_options?: { scope?: MemoryScope }): MemoryGraph {
    throw new Error('memory is not built yet')
  }

  getEmbedding(_scope: MemoryScope, _scopeId: string, _key: string): number[] | null {
    throw new Error('memory is not built yet')
  }

  /** The open connection of that file; it stays open until `closeAll`. */
  getDb(_scope: MemoryScope, _scopeId: string): DatabaseSync {
    throw new Error('memory is not built yet')
  }

  resolvePath(_scope: MemoryScope, _scopeId: string): string {
    throw new Error('memory is not built yet')
  }

  closeAll(): void {}
}
