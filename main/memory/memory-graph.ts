/** All memories of an organisation with the links between them, across its files, as the graph page draws them. */

import type { DatabaseSync } from 'node:sqlite'
import type {
  MemoryGraph,
  MemoryGraphEdge,
  MemoryGraphNode,
  MemoryScope,
  ScopeInstance,
} from '../../window-bridge/memory.ts'
import { cutText } from '../cut-text.ts'
import { splitTags } from './memory-rows.ts'
import { openMemoryDatabase } from './schema.ts'
import { listScopeDatabases, SCOPE_PREFERENCE, scopeDatabasePath } from './scopes.ts'
import { slugify } from './slug.ts'

const DAY_MS = 86_400_000
const MAX_TITLE_LENGTH = 60

type StoredNode = { key: string; preview: string; tags: string | null; updated_at: number }
type StoredEdge = {
  source_id: string
  target_title: string
  target_id: string | null
  weight: unknown
  co_activations: unknown
}

export function queryMemoryGraph(
  { baseDir, now }: { baseDir: string; now: () => number },
  { scope }: { scope?: MemoryScope },
): MemoryGraph {
  const files = listScopeDatabases(baseDir)
    .filter((file) => !scope || file.scope === scope)
    .map((file) => ({ ...file, ...readFile(scopeDatabasePath(baseDir, file.scope, file.scopeId), now()) }))

  const nodes = files.flatMap((file) => file.nodes.map((node) => toNode(file, node)))
  const idOfKey = preferredIds(nodes)
  const edges = files.flatMap((file) => file.edges.map((edge) => toEdge(file, edge, idOfKey)))
  rateNodes(nodes, edges, now())
  return { nodes, edges }
}

/** Files that nobody uses otherwise are not kept open. */
function readFile(path: string, now: number) {
  const db = openMemoryDatabase(path)
  try {
    return { nodes: readNodes(db, now), edges: db.prepare('SELECT * FROM edges').all() as StoredEdge[] }
  } finally {
    db.close()
  }
}

/** Transcripts and playbooks are the agents' own notes, too many and too long to look at. */
function readNodes(db: DatabaseSync, now: number) {
  return db
    .prepare(
      `SELECT key, substr(value, 1, 200) AS preview, tags, updated_at FROM memories
       WHERE (expires_at IS NULL OR expires_at > ?) AND key NOT LIKE 'transcript:%' AND key NOT LIKE 'playbook:%'
         AND (tags IS NULL OR instr(tags, 'transcript') = 0)`,
    )
    .all(now) as StoredNode[]
}

function toNode({ scope, scopeId }: ScopeInstance, { key, preview, tags, updated_at }: StoredNode): MemoryGraphNode {
  return {
    id: `${scope}:${scopeId}:${key}`,
    title: memoryNodeTitle(key, preview),
    scope,
    scopeId,
    key,
    tags: splitTags(tags),
    updatedAt: updated_at,
    degree: 0,
    qualityScore: 0,
  }
}

/** Several files may hold a key; links from elsewhere mean the one in the scope that comes first. */
function preferredIds(nodes: MemoryGraphNode[]): Map<string, string> {
  const preferred = new Map<string, MemoryGraphNode>()
  for (const node of nodes) {
    const known = preferred.get(node.key)
    if (!known || preference(node) < preference(known)) preferred.set(node.key, node)
  }
  return new Map(Array.from(preferred, ([key, { id }]) => [key, id]))
}

function preference({ scope }: MemoryGraphNode): number {
  return SCOPE_PREFERENCE.indexOf(scope)
}

function toEdge({ scope, scopeId }: ScopeInstance, edge: StoredEdge, idOfKey: Map<string, string>): MemoryGraphEdge {
  const inFile = (key: string) => `${scope}:${scopeId}:${key}`
  const byTitle = () => idOfKey.get(edge.target_title) ?? idOfKey.get(slugify(edge.target_title))
  const target = edge.target_id ? inFile(edge.target_id) : byTitle()
  return {
    source: inFile(edge.source_id),
    target: target ?? edge.target_title,
    resolved: target !== undefined,
    weight: numberIn(edge, 'weight', 1),
    coActivations: numberIn(edge, 'co_activations', 0),
  }
}

function numberIn(edge: StoredEdge, field: 'weight' | 'co_activations', otherwise: number): number {
  const value = edge[field]
  if (typeof value === 'number') return value
  console.warn(
    `[graph-query] edge row missing '${field}' for source_id=${edge.source_id} target_title=${edge.target_title} — schema may be out of sync with edges-schema`,
  )
  return otherwise
}

function rateNodes(nodes: MemoryGraphNode[], edges: MemoryGraphEdge[], now: number) {
  const linksAt = new Map(nodes.map(({ id }) => [id, { count: 0, incoming: 0, coActivations: 0 }]))
  for (const { source, target, resolved, weight, coActivations } of edges) {
    const from = linksAt.get(source)
    const to = linksAt.get(target)
    if (to) to.incoming += weight
    if (from) from.coActivations += coActivations
    if (to && to !== from) to.coActivations += coActivations
    if (from && resolved) from.count++
    if (to && resolved) to.count++
  }
  for (const node of nodes) {
    const { count, incoming, coActivations } = linksAt.get(node.id)!
    const ageInDays = Math.max(0, now - node.updatedAt) / DAY_MS
    node.degree = count
    node.qualityScore =
      1.5 * incoming + Math.log1p(coActivations) + (isReadable(node.key) ? 1 : 0.3) + 1 / (1 + ageInDays)
  }
}

function isReadable(key: string): boolean {
  const looksLikeId = /^[0-9a-f]{4,}([-_][0-9a-f]{4,})+/i.test(key)
  return !looksLikeId && /[a-z]/i.test(key) && key.length >= 3
}

/** Keys made by machines say nothing to people; the memory's first line does. */
export function memoryNodeTitle(key: string, preview: string): string {
  const madeByMachine =
    key.length > 30 ||
    /\d{4}-\d{2}-\d{2}/.test(key) ||
    (/[0-9a-f]{8}/i.test(key) && key.includes('-')) ||
    /^untitled-[0-9a-f]{6}$/.test(key) || // of a title in another script
    /^(conversation|dream|flush|archive|archived|memory):/.test(key)
  if (!madeByMachine) return key
  const firstLine = preview.split('\n', 1)[0]!.trim()
  if (firstLine.length <= MAX_TITLE_LENGTH) return firstLine || key
  return `${cutText(firstLine, MAX_TITLE_LENGTH - 3)}…`
}
