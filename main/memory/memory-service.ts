/**
 * The one way to the memories of an organisation or of the main chat: writes, reads, lists, tags, archives and searches
 * them, and keeps the links between them in step with every write.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'
import type { MemoryEntry, MemoryGraph, MemoryScope, ScopeInstance } from '../../window-bridge/memory.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { removeDatabase } from '../database-file.ts'
import { waitForOwnTurn } from '../own-turn.ts'
import { threadAnswer } from '../thread-answer.ts'
import { reinforceCoActivation } from './co-activation.ts'
import { DeferredWrites } from './deferred-writes.ts'
import { dropEdgesOfKey, type EdgePhase, indexEdges, resolveDanglingEdges } from './edges.ts'
import { EmbeddingModelMissing, type EmbedText } from './embedding/embedding-function.ts'
import { MissingEmbeddings } from './embedding/missing-embeddings.ts'
import { decodeVector, encodeVector } from './embedding/vectors.ts'
import { MemoryFile } from './memory-file.ts'
import { queryMemoryGraph } from './memory-graph.ts'
import { copyMemories, ENTRY_COLUMNS, exceptKeys, insertEntry, type MemoryRow, rowToEntry } from './memory-rows.ts'
import {
  type MemorySearchOptions,
  type MemorySearchResult,
  searchBesideRuns,
  searchMeaning,
  searchText,
  searchWords,
} from './memory-search.ts'
import { ARCHIVED_KEY, ARCHIVED_TAG, changeTags, moveMemory, withTag } from './memory-tags.ts'
import { countRecall, type RecallSignals } from './recall.ts'
import { STAGED_MEMORIES_SCHEMA_SQL } from './schema.ts'
import { listScopeDatabases, scopeDatabasePath, scopeInstance } from './scopes.ts'

const DEFAULT_SEARCH_LIMIT = 20
/** Each is linked with each: to link the 300 hits that a model may ask for would hold up the app for half a minute. */
const MAX_HITS_LINKED = 50
/** The model may still be on its way from the network. */
const MODEL_TIMEOUT_MS = 3_000

type SetOptions = {
  createdBy: string
  tags?: string[] | null
  expiresAt?: number | null
  /** Keeps the memory's links that came from use and from imports; else its text alone says where it links to. */
  keepLearnedLinks?: boolean
}

type Dependencies = {
  /** The folder that holds the scope files. */
  baseDir: string
  /** Without it there is no search by meaning. */
  embedFn?: EmbedText
  now: () => number
  log: (message: string) => void
}

export class MemoryService {
  readonly baseDir: string
  readonly now: () => number
  readonly log: (message: string) => void
  readonly missingEmbeddings: MissingEmbeddings
  readonly #embedFn: EmbedText | undefined
  readonly #files = new Map<string, MemoryFile>()
  readonly #deferred: DeferredWrites
  readonly #closing = new AbortController()
  #isModelLate = false

  constructor({ baseDir, embedFn, now, log }: Dependencies) {
    this.baseDir = baseDir
    this.now = now
    this.#embedFn = embedFn
    this.log = log
    this.#deferred = new DeferredWrites({ openFile: (path) => this.#files.get(path)?.db, log })
    mkdirSync(baseDir, { recursive: true })
    this.missingEmbeddings = new MissingEmbeddings(baseDir)
  }

  // ---- one memory

  /** Replaces what was stored under the key: the memory starts afresh, as if it had never been read. */
  set(scope: MemoryScope, scopeId: string, key: string, value: string, options: SetOptions): MemoryEntry {
    const now = this.now()
    const entry: MemoryEntry = {
      id: randomUUID(),
      key,
      value,
      ...scopeInstance(scope, scopeId),
      createdBy: options.createdBy,
      createdAt: now,
      updatedAt: now,
      tags: options.tags?.length ? options.tags : null,
      expiresAt: options.expiresAt ?? null,
      recallCount: 0,
      lastReadAt: null,
    }
    this.#file(scope, scopeId).change((db) => {
      db.prepare('DELETE FROM memories WHERE key = ?').run(key)
      insertEntry(db, entry)
      indexEdges(db, key, value, { keepLearned: options.keepLearnedLinks, now })
      resolveDanglingEdges(db, key)
      db.prepare('UPDATE edges SET target_id = ? WHERE target_id IS NULL AND target_title = ?').run(key, key)
    })
    this.generateEmbedding(scope, scopeId, key).catch((error) => {
      if (!(error instanceof EmbeddingModelMissing)) this.log(`[memory] no embedding stored: ${errorMessage(error)}`)
    })
    return entry
  }

  /** Counts as a recall. */
  get(scope: MemoryScope, scopeId: string, key: string): MemoryEntry | null {
    const select = `SELECT ${ENTRY_COLUMNS} FROM memories WHERE key = ? AND (expires_at IS NULL OR expires_at > ?)`
    const row = this.#file(scope, scopeId).use((db) => db.prepare(select).get(key, this.now()))
    if (!row) return null
    const entry = rowToEntry(row as MemoryRow)
    this.scheduleRecall([entry])
    return entry
  }

  /** False when there was no such memory. */
  delete(scope: MemoryScope, scopeId: string, key: string): boolean {
    return this.#file(scope, scopeId).change((db) => {
      const { changes } = db.prepare('DELETE FROM memories WHERE key = ?').run(key)
      dropEdgesOfKey(db, key)
      return changes > 0
    })
  }

  // ---- lists, the newest first

  /** In `prefix`, as in any LIKE pattern, "%" and "_" stand for other characters, and case does not count. */
  list(
    scope: MemoryScope,
    scopeId: string,
    { prefix = '', limit = 100, withoutKeys = [] }: { prefix?: string; limit?: number; withoutKeys?: string[] } = {},
  ): MemoryEntry[] {
    // With a prefix, the small index of the keys is searched, and not the whole file for the few memories that have it.
    const condition = prefix ? 'rowid IN (SELECT rowid FROM memories WHERE key LIKE ?)' : 'key LIKE ?'
    const others = exceptKeys(withoutKeys)
    const values = [`${prefix}%`, ...others.values]
    return this.#listWhere(scope, scopeId, `${condition} AND ${others.condition}`, values, limit)
  }

  /** A part of a tag is enough. */
  listByTag(
    scope: MemoryScope,
    scopeId: string,
    tag: string,
    { limit = 1_000 }: { limit?: number } = {},
  ): MemoryEntry[] {
    return this.#listWhere(scope, scopeId, 'tags LIKE ?', [`%${tag}%`], limit)
  }

  #listWhere(scope: MemoryScope, scopeId: string, condition: string, values: string[], limit: number) {
    const select = `SELECT ${ENTRY_COLUMNS} FROM memories WHERE ${condition} AND (expires_at IS NULL OR expires_at > ?)
      ORDER BY created_at DESC, rowid DESC LIMIT ?`
    const rows = this.#file(scope, scopeId).use((db) => db.prepare(select).all(...values, this.now(), limit))
    return rows.map((row) => rowToEntry(row as MemoryRow))
  }

  // ---- tags

  /** False when there is no such memory. */
  addTag(scope: MemoryScope, scopeId: string, key: string, tag: string): boolean {
    return this.#file(scope, scopeId).use((db) => changeTags(db, key, this.now(), (tags) => withTag(tags, tag)))
  }

  /** False when there is no such memory. */
  removeTag(scope: MemoryScope, scopeId: string, key: string, tag: string): boolean {
    const withoutTag = (tags: string[]) => (tags.includes(tag) ? tags.toSpliced(tags.indexOf(tag), 1) : tags)
    return this.#file(scope, scopeId).use((db) => changeTags(db, key, this.now(), withoutTag))
  }

  // ---- archive: the memory stays, under another key and out of the search

  archive(scope: MemoryScope, scopeId: string, key: string): 'ok' | 'not-found' | 'collision' {
    const archivedTags = (tags: string[]) => withTag(tags, ARCHIVED_TAG)
    return this.#file(scope, scopeId).use((db) => moveMemory(db, key, ARCHIVED_KEY + key, this.now(), archivedTags))
  }

  /** `key` is the one that the memory has in the archive. */
  unarchive(scope: MemoryScope, scopeId: string, key: string): 'ok' | 'not-found' | 'collision' | 'not-archived' {
    if (!key.startsWith(ARCHIVED_KEY) || key === ARCHIVED_KEY) return 'not-archived'
    const formerKey = key.slice(ARCHIVED_KEY.length)
    const formerTags = (tags: string[]) => tags.filter((tag) => tag !== ARCHIVED_TAG)
    return this.#file(scope, scopeId).use((db) => moveMemory(db, key, formerKey, this.now(), formerTags))
  }

  // ---- search

  /** With `semantic`, `query` is any text and finds by meaning too; without, it is an FTS5 expression. */
  search(query: string, options: MemorySearchOptions & { semantic: true }): Promise<MemorySearchResult[]>
  search(query: string, options?: MemorySearchOptions & { semantic?: false }): MemorySearchResult[]
  search(
    query: string,
    options: MemorySearchOptions & { semantic: boolean },
  ): MemorySearchResult[] | Promise<MemorySearchResult[]>
  search(
    query: string,
    options: MemorySearchOptions & { semantic?: boolean } = {},
  ): MemorySearchResult[] | Promise<MemorySearchResult[]> {
    const countHits = (results: MemorySearchResult[]) => {
      const entries = results.map(({ entry }) => entry)
      this.scheduleRecall(entries, query)
      this.scheduleCoActivation(results)
      return results
    }
    if (options.semantic) return this.semanticSearchImpl(query, options).then(countHits)
    return countHits(this.ftsSearch(query, options))
  }

  /** `query` is an FTS5 expression. Nothing is counted. */
  ftsSearch(query: string, options: MemorySearchOptions = {}): MemorySearchResult[] {
    return withoutPlaces(searchWords(this.#searchedFiles(options), query, this.#filter(options)))
  }

  /** `query` is any text. Without a model its words alone count. */
  async semanticSearchImpl(query: string, options: MemorySearchOptions = {}): Promise<MemorySearchResult[]> {
    const vector = await this.#embedQuery(query)
    const files = this.#searchedFiles(options)
    const filter = this.#filter(options)
    if (!vector) return searchBesideRuns(filter, (part) => withoutPlaces(searchText(files, query, part)))
    await Promise.all(files.map((file) => file.refreshVectors()))
    await waitForOwnTurn() // all that have waited for the model or the vectors come together
    return searchBesideRuns(filter, (part) =>
      searchMeaning(files, vector, this.#searchTextBeside(files, query, part), part),
    )
  }

  /** What is found by meaning is worth something without it. */
  #searchTextBeside(...search: Parameters<typeof searchText>) {
    try {
      return searchText(...search)
    } catch (error) {
      this.log(`[memory] no search by words: ${errorMessage(error)}`)
      return []
    }
  }

  /** null without a model. The first search waits a little for one that is on its way, the others do not. */
  async #embedQuery(query: string): Promise<Float32Array | null> {
    if (!this.#embedFn || this.#isModelLate) return null
    const embedding = this.#embedFn(query)
    const tooLate = new Promise<null>((resolve) => setTimeout(resolve, MODEL_TIMEOUT_MS, null).unref())
    try {
      const vector = await Promise.race([embedding, tooLate])
      if (vector) return new Float32Array(vector)
    } catch (error) {
      if (error instanceof EmbeddingModelMissing) return null
      throw error
    }
    this.#isModelLate = true
    const isThere = () => {
      this.#isModelLate = false
    }
    embedding.then(isThere, isThere)
    return null
  }

  #searchedFiles({ scope, scopeId, accessibleScopes }: MemorySearchOptions): MemoryFile[] {
    if (scope && scopeId) return [this.#file(scope, scopeId)]
    const scopes: ScopeInstance[] = accessibleScopes?.length
      ? accessibleScopes
      : [{ scope: 'global', scopeId: 'global' }]
    return [...new Set(scopes.map((instance) => this.#file(instance.scope, instance.scopeId)))]
  }

  #filter({ tags, withoutKeys, limit = DEFAULT_SEARCH_LIMIT }: MemorySearchOptions) {
    return { tags, withoutKeys, limit, now: this.now() }
  }

  // ---- what a recall leaves behind, written once the caller has its answer

  recordRecall(entry: MemoryEntry, query?: string): void {
    try {
      countRecall(this.getDb(entry.scope, entry.scopeId), entry.id, query, this.now())
    } catch (error) {
      this.log(`[memory] recall not counted: ${errorMessage(error)}`)
    }
  }

  scheduleRecall(entries: MemoryEntry[], query?: string): void {
    for (const { scope, scopeId, id } of entries) {
      this.#deferred.add(this.resolvePath(scope, scopeId), (db) => countRecall(db, id, query, this.now()))
    }
  }

  /** Links the best results of each file with each other. */
  scheduleCoActivation(results: MemorySearchResult[]): void {
    const files = Map.groupBy(results.slice(0, MAX_HITS_LINKED), ({ entry }) =>
      this.resolvePath(entry.scope, entry.scopeId),
    )
    for (const [path, ofFile] of files) {
      const { scope, scopeId } = ofFile[0]!.entry
      const keys = ofFile.map(({ entry }) => entry.key)
      this.#deferred.add(path, () => reinforceCoActivation({ service: this, scope, scopeId, keys }))
    }
  }

  getRecallSignals(scope: MemoryScope, scopeId: string, key: string): RecallSignals | null {
    const row = this.getDb(scope, scopeId)
      .prepare('SELECT recall_count, last_read_at, unique_queries_json FROM memories WHERE key = ?')
      .get(key)
    return row ? ({ ...row } as RecallSignals) : null
  }

  // ---- embeddings

  /** Stores what the model makes of the memory, and says whether it did: the memory may be written again meanwhile. */
  async generateEmbedding(scope: MemoryScope, scopeId: string, key: string): Promise<boolean> {
    if (!this.#embedFn) return false
    const row = this.getDb(scope, scopeId).prepare('SELECT id, value FROM memories WHERE key = ?').get(key)
    if (!row) return false
    this.missingEmbeddings.begin()
    const vector = await this.#embedFn(row.value as string).catch((error) => {
      this.missingEmbeddings.missed()
      throw error
    })
    if (this.closed) return false // what is missing is noted
    if (!existsSync(this.resolvePath(scope, scopeId))) {
      this.missingEmbeddings.missed()
      return false // its agent was deleted or moved meanwhile
    }
    const store = this.getDb(scope, scopeId).prepare('UPDATE memories SET embedding = ? WHERE id = ?')
    const { changes } = store.run(encodeVector(vector), row.id as string)
    this.missingEmbeddings.stored()
    return changes > 0
  }

  /** The keys of memories that only a search by words can find. */
  listWithoutEmbedding(scope: MemoryScope, scopeId: string): string[] {
    return this.getDb(scope, scopeId)
      .prepare(
        `SELECT key FROM memories WHERE embedding IS NULL AND (expires_at IS NULL OR expires_at > ?)
         ORDER BY created_at DESC`,
      )
      .all(this.now())
      .map(({ key }) => key as string)
  }

  getEmbedding(scope: MemoryScope, scopeId: string, key: string): number[] | null {
    const row = this.getDb(scope, scopeId).prepare('SELECT embedding FROM memories WHERE key = ?').get(key)
    const vector = decodeVector(row?.embedding)
    return vector && Array.from(vector)
  }

  // ---- links

  /** A link that a model or a sweep proposes; one that is there already stays as it is. */
  insertInferredEdge(
    scope: MemoryScope,
    scopeId: string,
    sourceKey: string,
    targetTitle: string,
    { weight, createdByPhase }: { weight: number; createdByPhase: EdgePhase },
  ): void {
    this.#file(scope, scopeId).change((db) => {
      db.prepare(
        `INSERT OR IGNORE INTO edges (source_id, target_title, created_at, weight, created_by_phase) VALUES (?, ?, ?, ?, ?)`,
      ).run(sourceKey, targetTitle, this.now(), weight, createdByPhase)
      resolveDanglingEdges(db, sourceKey)
    })
  }

  getGraph(options: { scope?: MemoryScope } = {}): MemoryGraph {
    return queryMemoryGraph({ baseDir: this.baseDir, now: this.now(), ...options })
  }

  // ---- files

  /** Not to be kept: after a later call it may be closed. */
  getDb(scope: MemoryScope, scopeId: string): DatabaseSync {
    return this.#file(scope, scopeId).db
  }

  /** Throws when the file cannot be opened: a model must not be paid for what can't be stored. */
  assertUsable(scope: MemoryScope, scopeId: string): void {
    if (existsSync(this.resolvePath(scope, scopeId))) this.getDb(scope, scopeId)
  }

  /**
   * What a thread answers that reads the files by itself. It can only report damage: then all of them are read here, which
   * mends them, and it begins anew.
   */
  async askThread<Answer>(program: URL, workerData: object): Promise<Answer> {
    const ask = () => threadAnswer<Answer>(program, { workerData }, this.closing)
    try {
      return await ask()
    } catch {
      for (const { scope, scopeId } of listScopeDatabases(this.baseDir)) this.#file(scope, scopeId).readThrough()
      return ask()
    }
  }

  /** All that the scope holds, such as the memories of a deleted agent. Also after `closeAll`. */
  deleteScope(scope: MemoryScope, scopeId: string): void {
    removeDatabase(this.#closeFile(scope, scopeId))
  }

  /** What the others know under the same key already stays as it is. */
  moveScope(scope: MemoryScope, scopeId: string, others: MemoryService): void {
    const path = this.resolvePath(scope, scopeId)
    if (!existsSync(path)) return
    this.getDb(scope, scopeId).exec(STAGED_MEMORIES_SCHEMA_SQL) // and whatever else an older file lacks
    this.#closeFile(scope, scopeId)
    others.#file(scope, scopeId).use((db) => copyMemories(path, db))
    this.deleteScope(scope, scopeId)
  }

  #closeFile(scope: MemoryScope, scopeId: string): string {
    const path = this.resolvePath(scope, scopeId)
    this.#files.get(path)?.close()
    this.#files.delete(path)
    return path
  }

  resolvePath(scope: MemoryScope, scopeId: string): string {
    return scopeDatabasePath(this.baseDir, scope, scopeId)
  }

  get closed(): boolean {
    return this.#closing.signal.aborted
  }

  /** For work that does not stop by itself. */
  get closing(): AbortSignal {
    return this.#closing.signal
  }

  /** For good: work that is still under way must not open the files of an account that has been left. */
  closeAll(): void {
    this.#closing.abort()
    for (const file of this.#files.values()) file.close()
    this.#files.clear()
  }

  #file(scope: MemoryScope, scopeId: string): MemoryFile {
    this.#assertOpen()
    const path = this.resolvePath(scope, scopeId)
    const file = this.#files.get(path) ?? new MemoryFile({ path, assertOpen: () => this.#assertOpen(), log: this.log })
    this.#files.set(path, file)
    return file
  }

  #assertOpen() {
    if (this.closed) throw new Error('These memories are closed, because another account is in use or the app ends')
  }
}

function withoutPlaces(results: MemorySearchResult[]): MemorySearchResult[] {
  return results.map(({ entry, rank }) => ({ entry, rank }))
}
