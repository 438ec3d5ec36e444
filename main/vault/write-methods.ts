/** What other programs may write: memories of the user and those that all agents share. Each is marked with its writer. */
import type { MemoryEntry } from '../../window-bridge/memory.ts'
import { withoutLineBreaks } from '../../window-bridge/one-line.ts'
import {
  type MemoryService,
  PAGE_WRITER,
  parseWikilinks,
  resolveDanglingEdges,
  scopeInstance,
  shortHash,
  slugify,
  UNTITLED,
} from '../memory/index.ts'
import { VAULT_RPC_ERROR_CODES, VaultRpcError } from './rpc-errors.ts'
import { invalid, readScope, readText, readWriteScope, type VaultParams } from './vault-parameters.ts'
import type { VaultRpcServer } from './vault-rpc-server.ts'

type Log = (message: string) => void

export function registerWriteMethods(server: VaultRpcServer, log: Log): void {
  const memories = server.getMemoryService()
  server.registerMethod('vault.write', (params) => vaultWrite(memories, params, log))
  server.registerMethod('vault.link', (params) => vaultLink(memories, params, log))
}

type WriteResult = {
  id: string
  key: string
  scope: string
  scopeId: string
  updatedAt: number
  /** False when the memory replaced another. */
  created: boolean
}

function vaultWrite(memories: MemoryService, params: VaultParams, log: Log): WriteResult {
  const value = withTitle(params, readText(params, 'value'))
  const scope = readWriteScope(params.scope ?? 'user', 'External writes are only allowed to scopes')
  const { scopeId } = scopeInstance(scope, scope) // each of the two has one file, whatever id is sent
  const key = chooseKey(params, value, (key) => memories.get(scope, scopeId, key)?.value)
  const tags = readTags(params.tags)
  const client = readClient(params)

  const created = !memories.get(scope, scopeId, key)
  const createdBy = `external-agent:${client}`
  const { updatedAt } = memories.set(scope, scopeId, key, value, { createdBy, tags })
  resolveDanglingEdges(memories.getDb(scope, scopeId))
  const target = `scope=${scope} scopeId=${scopeId} key=${key}`
  log(`[vault-mcp] write source=external-mcp ${target} client=${withoutLineBreaks(client)} created=${created}`)
  return { id: `${scope}:${scopeId}:${key}`, key, scope, scopeId, updatedAt, created }
}

function chooseKey(params: VaultParams, value: string, read: (key: string) => string | undefined): string {
  const name = params.key || params.title || ''
  if (typeof name !== 'string') throw new Error('key and title must be strings')
  const key = name ? slugify(name) : deriveKey(value)
  // This one names nothing, so whatever else stands under it must not be replaced.
  return key === UNTITLED && (read(key) ?? value) !== value ? `${key}-${shortHash(value, 6)}` : key
}

/**
 * A key holds ASCII letters only. A title with others would be lost, and nobody would find the memory by it. Data stays as it
 * was sent: whoever reads it back could not parse it any more.
 */
function withTitle({ key, title }: VaultParams, value: string): string {
  const isLost = !key && typeof title === 'string' && /[\p{L}--\p{ASCII}]/v.test(title) && !value.includes(title.trim())
  return isLost && !isJsonData(value) ? `${withoutLineBreaks(title.trim())}\n\n${value}` : value
}

function isJsonData(text: string): boolean {
  try {
    return /^\s*[[{]/.test(text) && Boolean(JSON.parse(text))
  } catch {
    return false
  }
}

function deriveKey(value: string): string {
  const beginning = value.slice(0, 80).trim()
  if (!beginning) return `memory-${shortHash(value, 8)}`
  const slug = slugify(beginning)
  return slug.length >= 4 ? slug : `${slug}-${shortHash(value, 6)}`
}

function readTags(tags: unknown): string[] | null {
  if (!Array.isArray(tags)) return null
  if (!tags.every((tag) => typeof tag === 'string')) throw new Error('tags must be strings')
  return tags
}

type LinkResult = {
  updated: MemoryEntry
  /** False when the link was there already. */
  appended: boolean
}

function vaultLink(memories: MemoryService, params: VaultParams, log: Log): LinkResult {
  const rule = 'External links can only be applied to source memories in'
  const scope = readWriteScope(readScope(params, 'scope'), rule)
  const { scopeId } = scopeInstance(scope, readText(params, 'scopeId'))
  const sourceKey = readText(params, 'sourceKey')
  const targetTitle = readText(params, 'targetTitle')
  const client = readClient(params)

  const source = memories.get(scope, scopeId, sourceKey)
  if (!source) {
    const message = `source memory not found: ${scope}:${scopeId}:${sourceKey}`
    throw new VaultRpcError(VAULT_RPC_ERROR_CODES.NOT_FOUND, message)
  }
  const names = `scope=${scope} scopeId=${scopeId} sourceKey=${withoutLineBreaks(sourceKey)} target=${withoutLineBreaks(targetTitle)}`
  if (linksTo(source.value, targetTitle)) {
    log(`[vault-mcp] link source=external-mcp ${names} appended=false`)
    return { updated: source, appended: false }
  }
  const updated = memories.set(scope, scopeId, sourceKey, appendLink(source.value, targetTitle), {
    // What the user has put right is never learned anew, also with one more link.
    createdBy: source.createdBy === PAGE_WRITER ? PAGE_WRITER : `external-agent:${client}:link`,
    tags: source.tags,
    expiresAt: source.expiresAt,
    keepLearnedLinks: true,
  })
  resolveDanglingEdges(memories.getDb(scope, scopeId))
  log(`[vault-mcp] link source=external-mcp ${names} appended=true client=${withoutLineBreaks(client)}`)
  return { updated, appended: true }
}

/** Beside earlier links, or in a paragraph of its own. Where the text would swallow it, such as behind code, on a new line. */
function appendLink(value: string, title: string): string {
  const text = value.trimEnd()
  const related = `Related: [[${title}]]`
  const beside = text.includes('Related:') ? `${text} [[${title}]]` : `${text}${text && '\n\n'}${related}`
  const linked = [beside, `${text}\n${related}`].find((candidate) => linksTo(candidate, title))
  if (linked === undefined || /[\r\n]/.test(title)) throw invalid('targetTitle cannot be written as a link')
  return linked
}

function linksTo(text: string, title: string): boolean {
  return parseWikilinks(text).includes(title.trim())
}

function readClient({ client }: VaultParams): string {
  return typeof client === 'string' && client ? client : 'mcp:vault'
}
