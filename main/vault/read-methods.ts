/** What other programs may read: the memories of every scope. */
import type { MemoryEntry, ScopeInstance } from '../../window-bridge/memory.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { cutText } from '../cut-text.ts'
import { toLocalDay } from '../local-day.ts'
import { listScopeDatabases, type MemoryService, scopeInstance } from '../memory/index.ts'
import { graphJson } from './graph-json.ts'
import { readScope, readText, type VaultParams } from './vault-parameters.ts'
import type { JsonResult, VaultRpcServer } from './vault-rpc-server.ts'

const DEFAULT_HITS_LIMIT = 8
const MAX_HITS = 50
/**
 * Longer values are cut to this and end in an ellipsis.
 */
const SNIPPET_LENGTH = 160

type Log = (message: string) => void

export type VaultSearchHit = {
  /** `<scope>:<scopeId>:<key>` */
  id: string
  scope: string
  scopeId: string
  key: string
  title: string
  snippet: string
  /** The lower, the better. */
  score: number
  updatedAt: number
  /** The same for models, which err when they count milliseconds. */
  date: string
}

/**
 * The memory service is fetched once, here, and shared by all three methods.
 */
export function registerReadMethods(server: VaultRpcServer, log: Log): void {
  const memories = server.getMemoryService()
  server.registerMethod('vault.search', (params) => vaultSearch(memories, params, log))
  server.registerMethod('vault.read', (params) => vaultRead(memories, params))
  server.registerMethod('vault.graph', (params) => vaultGraph(memories, params))
}

async function vaultSearch(memories: MemoryService, params: VaultParams, log: Log): Promise<VaultSearchHit[]> {
  const query = readText(params, 'query')
  const limit = readLimit(params.limit)
  // Without a scope, the files of all scopes are searched.
  const files = listScopeDatabases(memories.baseDir).filter(({ scope }) => !params.scope || scope === params.scope)
  const accessibleScopes = files.filter((file) => canBeOpened(memories, file, log))
  // If files exist but none opens, an empty result would look like "nothing found", so the call
  // fails instead. Having no files at all is not an error.
  if (files.length > 0 && accessibleScopes.length === 0) throw new Error('No file of these memories can be opened')
  // Search by meaning is on unless the caller sends exactly false.
  const hits = await memories.search(query, { semantic: params.semantic !== false, accessibleScopes, limit })
  // Cut once more, so that the limit holds whatever number the search returns.
  return hits.slice(0, limit).map(({ entry, rank }) => toHit(entry, rank))
}

/**
 * Anything but a positive number, such as "5", 0 or NaN, gives the default of 8. The rest is
 * rounded down and kept within 1 and 50: 7.9 becomes 7, 0.5 becomes 1 and 1000 becomes 50.
 */
function readLimit(limit: unknown): number {
  if (typeof limit !== 'number' || !(limit > 0)) return DEFAULT_HITS_LIMIT
  return Math.min(Math.max(Math.floor(limit), 1), MAX_HITS)
}

/** One damaged file must not hide the memories of all others. */
function canBeOpened(memories: MemoryService, { scope, scopeId }: ScopeInstance, log: Log): boolean {
  // Opening the file is the test itself; a failure is logged and only takes this file out of the
  // search.
  try {
    memories.getDb(scope, scopeId)
    return true
  } catch (error) {
    log(`[vault-mcp] search leaves out ${scope}:${scopeId}: ${errorMessage(error)}`)
    return false
  }
}

function toHit({ scope, scopeId, key, value, updatedAt }: MemoryEntry, rank: number): VaultSearchHit {
  const snippet = value.length <= SNIPPET_LENGTH ? value : `${cutText(value, SNIPPET_LENGTH).trimEnd()}…`
  const id = `${scope}:${scopeId}:${key}`
  const date = toLocalDay(new Date(updatedAt))
  return { id, scope, scopeId, key, title: key, snippet, score: rank, updatedAt, date }
}

/** Looks only into files that are there: the scope id comes from outside and would name a new one. */
function vaultRead(memories: MemoryService, params: VaultParams): MemoryEntry | null {
  const { scope, scopeId } = scopeInstance(readScope(params, 'scope'), readText(params, 'scopeId'))
  const key = readText(params, 'key')
  const files = listScopeDatabases(memories.baseDir)
  // A scope without a file gives null and never reaches the service, whose getDb creates files
  // that are missing.
  if (!files.some((file) => file.scope === scope && file.scopeId === scopeId)) return null
  return memories.get(scope, scopeId, key)
}

/** A `MemoryGraph`. */
function vaultGraph(memories: MemoryService, params: VaultParams): Promise<JsonResult> {
  // Null counts as left out, and the graph then covers all scopes. Any other value has to get
  // through readScope.
  const isNamed = params.scope !== undefined && params.scope !== null
  return graphJson(memories, isNamed ? { scope: readScope(params, 'scope') } : {})
}
