/**
 * The pages' requests about memories. The pages show one organisation at a time, so each request looks up anew whose
 * memories are meant.
 */
import { existsSync } from 'node:fs'
import type {
  CrossRefReport,
  MemoryEntry,
  MemoryLintReport,
  MemoryRequests,
  MemoryScope,
  ScopeInstance,
} from '../../window-bridge/memory.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord, isText, listOf, orAbsent, orNull, recordOf } from '../../window-bridge/shapes.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import { resolveDanglingEdges } from './edges.ts'
import type { MemorySearchResult } from './memory-search.ts'
import type { MemoryService } from './memory-service.ts'
import { STAGED_THEME_TAG } from './memory-tags.ts'
import { isKeptUpToDate, PAGE_WRITER } from './memory-writers.ts'
import type { OrganisationMemories } from './organisation-memories.ts'
import { packMemoryGraph } from './pack-memory-graph.ts'
import { listScopeDatabases, scopeInstance } from './scopes.ts'
import { slugify } from './slug.ts'

/** The main chat's own memories, which belong to no organisation. */
interface MainChatMemory {
  importMainChatMemoryText(text: string): Promise<{ success: boolean; sectionsImported: number }>
  writeUserMemory(key: string, value: string): void
  searchUserMemory(query: string): Promise<MemorySearchResult[]>
}

type Dependencies = {
  organisationMemories: OrganisationMemories
  mainChatMemory: MainChatMemory
  lintUserMemories: (memories: MemoryService) => Promise<MemoryLintReport>
  synthesizeCrossRefs: (memories: MemoryService) => Promise<CrossRefReport>
  /** Some memories are also notes of an agent. */
  editedNotes: { followMemory(memory: MemoryEntry): void }
}

/**
 * Puts the organisation's memories before the arguments that `MemoryRequests` lists for a channel,
 * so a handler that no longer fits its channel's arguments or answer fails to compile.
 */
type Answer<Channel extends keyof MemoryRequests> = (
  memories: OrganisationMemories,
  ...args: Parameters<MemoryRequests[Channel]>
) => ReturnType<MemoryRequests[Channel]>

/**
 * Registers one handler for each channel. `memoryService` is read from `organisationMemories`
 * inside the callbacks; taken out here once, it would tie later requests to the service that was
 * current at registration.
 */
export function answerMemoryRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { organisationMemories, mainChatMemory, lintUserMemories, synthesizeCrossRefs, editedNotes } = dependencies
  answer('dori:import-memory-text', (text) => mainChatMemory.importMainChatMemoryText(text))
  answer('dori:memory-write', (key, value) => {
    mainChatMemory.writeUserMemory(key, value)
    return { saved: true as const, key }
  })
  answer('dori:memory-search', (query) => mainChatMemory.searchUserMemory(query))

  answer('tarvio:memory-graph', (options) => packMemoryGraph(organisationMemories.memoryService, options ?? {}))
  answer('tarvio:memory-graph-node', (memory) => memoryGraphNode(organisationMemories, memory))
  answer('tarvio:memory-create-frontier', (page) => memoryCreateFrontier(organisationMemories, page))
  // The notes follow after the memory is stored and get the entry as saved, with its kept tags and
  // expiry. An update that throws reaches neither the notes nor the answer.
  answer('tarvio:memory-update', (memory) => {
    const updated = memoryUpdate(organisationMemories, memory)
    editedNotes.followMemory(updated)
    return updated
  })
  answer('tarvio:memory-staging-list', (which) => memoryStagingList(organisationMemories, which))
  answer('tarvio:memory-lint', () => lintUserMemories(organisationMemories.memoryService))
  answer('tarvio:memory-synthesize-crossrefs', () => synthesizeCrossRefs(organisationMemories.memoryService))
}

const isMemoryName = recordOf({ scope: isText, scopeId: isText, key: isText })

/**
 * Absent, null and a list of texts pass. The first two mean that the tags stay as they are, and an
 * empty list removes them.
 */
const areTags = orAbsent(orNull(listOf(isText)))

const memoryGraphNode: Answer<'tarvio:memory-graph-node'> = ({ memoryService }, memory) => {
  if (!isMemoryName(memory)) throw new Error('tarvio:memory-graph-node requires {scope, scopeId, key}')
  return hasFile(memoryService, memory) ? memoryService.get(memory.scope, memory.scopeId, memory.key) : null
}

const memoryCreateFrontier: Answer<'tarvio:memory-create-frontier'> = ({ memoryService }, page) => {
  // A payload that is no record, or has a title that is no text, ends as an empty title and gets
  // the same refusal as blanks. Past that check `page` is known to be a record, so its scope can
  // be read.
  const title = isRecord(page) && isText(page.title) ? page.title.trim() : ''
  if (!title) throw new Error('tarvio:memory-create-frontier requires a non-empty title')
  const { scope, scopeId } = scopeInstance(page.scope || 'user', page.scopeId || 'default')
  const key = slugify(title)
  // The lookup goes by slug, so Acme Corp and acme corp meet at acme-corp. Without it, `set` would
  // put an empty page in place of what the memory says.
  const existing = memoryService.get(scope, scopeId, key)
  if (existing) return { key, scope, scopeId, created: false, entry: existing }

  const options = { createdBy: 'frontier-create', tags: ['frontier'] }
  const entry = memoryService.set(scope, scopeId, key, `# ${title}\n\n`, options)
  resolveDanglingEdges(memoryService.getDb(scope, scopeId)) // the links name the title, not the key
  return { key, scope, scopeId, created: true, entry }
}

function memoryUpdate(
  { memoryService }: OrganisationMemories,
  memory: Parameters<MemoryRequests['tarvio:memory-update']>[0],
): MemoryEntry {
  if (!isMemoryName(memory)) throw new Error('tarvio:memory-update requires {scope, scopeId, key, value, tags?}')
  const { scope, scopeId, key, value, tags } = memory
  if (!isText(value)) throw new Error('tarvio:memory-update requires a string value')
  if (!areTags(tags)) throw new Error('tarvio:memory-update requires strings as tags')
  // Must be read before `set`, since writer, tags and expiry are carried over from it, and a
  // comparison of the texts decides what is kept.
  const existing = memoryService.get(scope, scopeId, key)
  // `??` lets an empty list through, which clears the tags, while null or nothing falls back to
  // the tags the memory has.
  const keptTags = tags ?? existing?.tags
  // Also true for a memory that does not exist yet, since no text equals undefined.
  const isRewritten = value !== existing?.value
  // The writer stays if the text is the same or the memory is not one that `isKeptUpToDate`
  // accepts; otherwise the page becomes the writer. So chat stays chat after an edit,
  // memory-dreamer gives way to graph-edit once the text differs, and a new key starts with
  // graph-edit.
  return memoryService.set(scope, scopeId, key, value, {
    createdBy: existing && !(isRewritten && isKeptUpToDate(existing)) ? existing.createdBy : PAGE_WRITER,
    // What the user has written is no theme that may be deleted again.
    tags: isRewritten ? keptTags?.filter((tag) => tag !== STAGED_THEME_TAG) : keptTags,
    expiresAt: existing?.expiresAt,
    keepLearnedLinks: true,
  })
}

/**
 * With both a scope and an id it reads that one file and lets an error reach the page. With either
 * part open it gathers from the files that exist and match, and a file that fails is skipped.
 */
const memoryStagingList: Answer<'tarvio:memory-staging-list'> = (memories, which = {}) => {
  const { memoryService, stagedMemoryService } = memories
  // The default covers a missing argument and `?.` covers null; in both cases `isEvery` is true,
  // so `which.scope` is not read from nothing.
  const scope = isEvery(which?.scope) ? null : which.scope
  const scopeId = isEvery(which?.scopeId) ? null : which.scopeId
  if (scope && scopeId) {
    // The cast below takes the scope at its word, so the types are checked first. A lone scope or
    // id of another type needs no such check, as it equals no file's name in the filter.
    if (!isText(scope) || !isText(scopeId)) {
      throw new Error('tarvio:memory-staging-list requires {scope, scopeId} or {scope:"all"}')
    }
    const file = { scope: scope as MemoryScope, scopeId }
    return hasFile(memoryService, file) ? stagedMemoryService.listStaged(file.scope, scopeId) : []
  }
  const files = listScopeDatabases(memoryService.baseDir).filter(
    (file) => (!scope || file.scope === scope) && (!scopeId || file.scopeId === scopeId),
  )
  const staged = files.flatMap((file): MemoryEntry[] => {
    // One file that cannot be read costs its own entries and a line in the log, not the whole
    // list.
    try {
      return stagedMemoryService.listStaged(file.scope, file.scopeId)
    } catch (error) {
      memoryService.log(`[memory] ${file.scope}:${file.scopeId} left out of the staging list: ${errorMessage(error)}`)
      return []
    }
  })
  // Entries arrive grouped by file, so they are sorted across files here. Those with equal times
  // keep the order of the files, as the sort is stable.
  return staged.sort((a, b) => b.createdAt - a.createdAt)
}

/** Reading must not bring back the file of an agent that was deleted while the page was open. */
function hasFile(memories: MemoryService, { scope, scopeId }: ScopeInstance): boolean {
  return existsSync(memories.resolvePath(scope, scopeId))
}

/**
 * An empty text counts as open too, so a page may send blank fields for parts it does not want to
 * narrow.
 */
function isEvery(part: string | undefined): boolean {
  return !part || part === 'all'
}
