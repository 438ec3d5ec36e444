/** What other subsystems use of the memories. */

export {
  addBrowserDomainPattern,
  type BrowserDomainPattern,
  listBrowserDomainPatterns,
  type NewBrowserDomainPattern,
} from './browser-domain-patterns.ts'
export { decayEdges, reinforceCoActivation } from './co-activation.ts'
export { type EdgePhase, indexEdges, resolveDanglingEdges } from './edges.ts'
export { createEmbeddingFunction, EmbeddingModelMissing, type EmbedText } from './embedding/embedding-function.ts'
export { cosineSimilarity, decodeVector, dotProduct } from './embedding/vectors.ts'
export { EngagementTracker } from './engagement-tracker.ts'
export { completeJsonWithModelList } from './import/complete-json.ts'
export {
  importMemoryTextToNotes,
  importTopicsToMemoryService,
  type MemoryRelation,
} from './import/import-memory-text.ts'
export type { MemoryImportTopic } from './import/memory-topics.ts'
export type { MemorySearchOptions, MemorySearchResult } from './memory-search.ts'
export { MemoryService } from './memory-service.ts'
export { PAGE_WRITER } from './memory-writers.ts'
export { FileMemory, type MemoryNoteEntry } from './notes/file-memory.ts'
export { splitFrontmatter } from './notes/front-matter.ts'
export { MemorySync } from './notes/memory-sync.ts'
export {
  type MemoryNote,
  type MemoryNoteHeader,
  type MemoryNoteHit,
  type MemoryNoteType,
  type NotesFolder,
  StructuredMemory,
} from './notes/structured-memory.ts'
export { catchUpOnEmbeddings } from './one-time-jobs/backfill-embeddings.ts'
export { OrganisationMemories } from './organisation-memories.ts'
export { normalizeRegistrableDomain } from './registrable-domain.ts'
export { openMemoryDatabase } from './schema.ts'
export { listScopeDatabases, scopeInstance } from './scopes.ts'
export { shortHash, slugify, tellingHash, UNTITLED } from './slug.ts'
export { StagedMemoryService } from './staged-memory-service.ts'
export { parseWikilinks } from './wikilinks.ts'
