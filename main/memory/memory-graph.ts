/** All memories of an organisation with the links between them, across its files. */
import type { DatabaseSync } from 'node:sqlite'
import type { MemoryGraph, MemoryGraphTable, MemoryScope, ScopeInstance } from '../../window-bridge/memory.ts'
import { cutText } from '../cut-text.ts'
import { splitTags } from './memory-rows.ts'
import { openMemoryDatabase } from './schema.ts'
import { listScopeDatabases, SCOPE_PREFERENCE, scopeDatabasePath } from './scopes.ts'
import { slugify } from './slug.ts'

const DAY_MS = 86_400_000
const MAX_TITLE_LENGTH = 60
/** With it begins what an agent notes of each run. */
const TIME = /\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/
/**
 * Built once and shared, since making a formatter costs far more than using it. No time zone is
 * given, so times appear in that of the system.
 */
const TIME_FORMAT = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium', timeStyle: 'short' })

export type GraphQuery = { baseDir: string; now: number; scope?: MemoryScope }
/**
 * The extra lists run parallel to the others: `tags[n]` belongs to node n and `coActivations[e]`
 * to edge e.
 */
type Table = MemoryGraphTable & { tags: (string | null)[]; coActivations: number[] }
type StoredNode = [key: string, preview: string, tags: string | null, updatedAt: number]
type StoredEdge = [
  sourceId: string,
  targetTitle: string,
  targetId: string | null,
  weight: unknown,
  coActivations: unknown,
]

/**
 * Turns the lists of the table into one record per node and edge, with ids in place of numbers.
 */
export function queryMemoryGraph(query: GraphQuery): MemoryGraph {
  const { files, nodes, others, edges, tags, coActivations } = queryMemoryGraphTable(query)
  const ids = nodes.key.map((key, node) => nodeId(files[nodes.file[node]!]!, key))
  // Numbers below the count of nodes mean nodes, and those from there on mean `others`. With 3
  // nodes, end 1 is the second node and end 4 is `others[1]`.
  const nameOf = (end: number) => ids[end] ?? others[end - ids.length]!
  return {
    nodes: ids.map((id, node) => ({
      id,
      title: nodes.title[node]!,
      ...files[nodes.file[node]!]!,
      key: nodes.key[node]!,
      tags: splitTags(tags[node]!),
      updatedAt: nodes.updatedAt[node]!,
      degree: nodes.degree[node]!,
      qualityScore: nodes.qualityScore[node]!,
    })),
    edges: edges.source.map((source, edge) => ({
      source: nameOf(source),
      target: nameOf(edges.target[edge]!),
      resolved: edges.resolved[edge] === 1,
      weight: edges.weight[edge]!,
      coActivations: coActivations[edge]!,
    })),
  }
}

/** In lists side by side: of 100,000 memories, the records of all nodes and links alone would take seconds. */
export function queryMemoryGraphTable({ baseDir, now, scope }: GraphQuery): Table {
  const table: Table = {
    files: listScopeDatabases(baseDir).filter((file) => !scope || file.scope === scope),
    nodes: { file: [], key: [], title: [], updatedAt: [], degree: [], qualityScore: [] },
    others: [],
    edges: { source: [], target: [], resolved: [], weight: [] },
    tags: [],
    coActivations: [],
  }
  // Filled one by one outside the `try`'s scope, so that if a later file fails to open, those
  // opened before it are still closed.
  const databases: DatabaseSync[] = []
  try {
    for (const { scope, scopeId } of table.files)
      databases.push(openMemoryDatabase(scopeDatabasePath(baseDir, scope, scopeId)))
    // The nodes of all files must be in the table before the first edge is read: links by title
    // may lead into any file, and the numbers of `others` start where the nodes end. A node added
    // later would shift that border and make existing numbers point to the wrong ends.
    const nodesOfFiles = databases.map((db, file) => addNodes(table, file, readNodes(db, now)))
    const ends = new EdgeEnds(table, nodesOfFiles)
    for (const [file, db] of databases.entries()) addEdges(table, file, readEdges(db), ends)
  } finally {
    for (const db of databases) db.close() // files that nobody uses otherwise are not kept open
  }
  // Ratings need the edges of all files, as a memory may be linked from another one.
  rateNodes(table, now)
  return table
}

/** Transcripts and playbooks are the agents' own notes, too many and too long to look at. */
function readNodes(db: DatabaseSync, now: number) {
  // The first 200 characters are enough for a title, and whole values need not be loaded. The test
  // on tags looks for text within the joined string, so a longer tag that contains `transcript`
  // excludes a memory too.
  const rows = db.prepare(
    `SELECT key, substr(value, 1, 200), tags, updated_at FROM memories
     WHERE (expires_at IS NULL OR expires_at > ?) AND key NOT LIKE 'transcript:%' AND key NOT LIKE 'playbook:%'
       AND (tags IS NULL OR instr(tags, 'transcript') = 0)`,
  )
  // Each row comes as an array in the order of the SELECT, so the columns and the tuple
  // `StoredNode` must be changed together.
  rows.setReturnArrays(true)
  return rows.iterate(now) as unknown as Iterable<StoredNode>
}

function readEdges(db: DatabaseSync) {
  const rows = db.prepare('SELECT source_id, target_title, target_id, weight, co_activations FROM edges')
  rows.setReturnArrays(true)
  // Rows are read only as the caller iterates, so the database has to stay open until then.
  return rows.iterate() as unknown as Iterable<StoredEdge>
}

/** Answers the file's nodes by their keys. */
function addNodes({ nodes, tags }: Table, file: number, stored: Iterable<StoredNode>): Map<string, number> {
  const nodeOfKey = new Map<string, number>()
  for (const [key, preview, joinedTags, updatedAt] of stored) {
    // Taken before the key is pushed, the length is the position that this node is about to get.
    nodeOfKey.set(key, nodes.key.length)
    nodes.file.push(file)
    nodes.key.push(key)
    nodes.title.push(memoryNodeTitle(key, preview))
    nodes.updatedAt.push(updatedAt)
    tags.push(joinedTags)
  }
  return nodeOfKey
}

function addEdges({ edges, coActivations }: Table, file: number, stored: Iterable<StoredEdge>, ends: EdgeEnds) {
  for (const edge of stored) {
    const [sourceKey, title, targetKey] = edge
    // A stored target id is a key in the same file. Without one, the title is looked up across all
    // files.
    const target = targetKey ? ends.inFile(file, targetKey) : ends.byTitle(title)
    edges.source.push(ends.inFile(file, sourceKey))
    edges.target.push(target ?? ends.other(title))
    // An edge with a stored target id counts as resolved even if that memory is not among the
    // nodes; its end is then one of `others`.
    edges.resolved.push(target === undefined ? 0 : 1)
    edges.weight.push(numberIn(edge, 3, 'weight', 1))
    coActivations.push(numberIn(edge, 4, 'co_activations', 0))
  }
}

/**
 * Anything but a number, null included, is logged and replaced: a weight by 1, co-activations by
 * 0.
 */
function numberIn(edge: StoredEdge, column: 3 | 4, name: string, otherwise: number): number {
  const value = edge[column]
  if (typeof value === 'number') return value
  console.warn(
    `[graph-query] edge row missing '${name}' for source_id=${edge[0]} target_title=${edge[1]} — schema may be out of sync with edges-schema`,
  )
  return otherwise
}

/** The numbers by which edges name their ends. */
class EdgeEnds {
  readonly #table: Table
  readonly #nodesOfFiles: Map<string, number>[]
  readonly #others = new Map<string, number>()
  /** Several files may hold a key; links from elsewhere mean the one in the scope that comes first. */
  readonly #filesByPreference: Map<string, number>[]

  constructor(table: Table, nodesOfFiles: Map<string, number>[]) {
    this.#table = table
    this.#nodesOfFiles = nodesOfFiles
    const preference = (file: number) => SCOPE_PREFERENCE.indexOf(table.files[file]!.scope)
    // Files of the same scope keep their order in the table, so a title held by several of them
    // resolves the same way each time.
    this.#filesByPreference = [...nodesOfFiles.keys()]
      .sort((a, b) => preference(a) - preference(b) || a - b)
      .map((file) => nodesOfFiles[file]!)
  }

  /** The memory may be one that the graph leaves out. */
  inFile(file: number, key: string): number {
    // A key without a node goes in under its full id, such as `agent:a1:pet`, so equal keys of
    // different files stay apart.
    return this.#nodesOfFiles[file]!.get(key) ?? this.other(nodeId(this.#table.files[file]!, key))
  }

  byTitle(title: string): number | undefined {
    // The title as written wins over its slug.
    return this.#byKey(title) ?? this.#byKey(slugify(title))
  }

  other(name: string): number {
    const { nodes, others } = this.#table
    const known = this.#others.get(name)
    if (known !== undefined) return known
    // Numbering goes on behind the last node, which holds only while no more nodes are added.
    const added = nodes.key.length + others.length
    others.push(name)
    this.#others.set(name, added)
    return added
  }

  #byKey(key: string): number | undefined {
    for (const nodes of this.#filesByPreference) {
      const node = nodes.get(key)
      // Compared with undefined because 0 is the number of the first node.
      if (node !== undefined) return node
    }
    return undefined
  }
}

function nodeId({ scope, scopeId }: ScopeInstance, key: string): string {
  return `${scope}:${scopeId}:${key}`
}

/**
 * Adds up the links at each end, then appends a degree and a score per node in node order, which
 * keeps those lists in step with the keys.
 */
function rateNodes({ nodes, others, edges, coActivations }: Table, now: number) {
  const ends = nodes.key.length + others.length
  const count = new Uint32Array(ends)
  const incoming = new Float64Array(ends)
  const together = new Float64Array(ends)
  for (let edge = 0; edge < edges.source.length; edge++) {
    const from = edges.source[edge]!
    const to = edges.target[edge]!
    incoming[to]! += edges.weight[edge]!
    together[from]! += coActivations[edge]!
    // A memory that links to itself gets its co-activations once, though its degree below grows by
    // 2.
    if (to !== from) together[to]! += coActivations[edge]!
    // Links without a target still add weight and co-activations, but not to the degree.
    if (!edges.resolved[edge]) continue
    count[from]!++
    count[to]!++
  }
  for (const [node, key] of nodes.key.entries()) {
    // A time in the future counts as age 0, which keeps the divisor below from reaching zero or
    // turning negative.
    const ageInDays = Math.max(0, now - nodes.updatedAt[node]!) / DAY_MS
    nodes.degree.push(count[node]!)
    // A readable key updated a day ago, with one incoming link of weight 1 and no co-activations,
    // scores 1.5 + 0 + 1 + 0.5 = 3. The logarithm keeps frequent co-activation from drowning the
    // rest.
    nodes.qualityScore.push(
      1.5 * incoming[node]! + Math.log1p(together[node]!) + (isReadable(key) ? 1 : 0.3) + 1 / (1 + ageInDays),
    )
  }
}

function isReadable(key: string): boolean {
  // Only the beginning has to look like an id: `3f2a-77b0-notes` counts as one, `pet-food` does
  // not.
  const looksLikeId = /^[0-9a-f]{4,}([-_][0-9a-f]{4,})+/i.test(key)
  return !looksLikeId && /[a-z]/i.test(key) && key.length >= 3
}

/** Keys made by machines say nothing to people; the memory's first line does, which often is a heading. */
export function memoryNodeTitle(key: string, preview: string): string {
  const madeByMachine =
    key.length > 30 ||
    /\d{4}-\d{2}-\d{2}/.test(key) ||
    (/[0-9a-f]{8}/i.test(key) && key.includes('-')) ||
    /^untitled-[0-9a-f]{6}$/.test(key) || // of a title in another script
    /^(conversation|dream|flush|archive|archived|memory):/.test(key)
  if (!madeByMachine) return key
  // A heading's marks go first, then the first time stamp in the line is made readable.
  const firstLine = preview
    .split('\n', 1)[0]!
    .replace(/^#{1,6}\s/, '')
    .replace(TIME, readableTime)
    .trim()
  // An empty first line falls back to the key, so a node is not left without a title.
  if (firstLine.length <= MAX_TITLE_LENGTH) return firstLine || key
  return `${cutText(firstLine, MAX_TITLE_LENGTH - 3)}…`
}

function readableTime(stamp: string): string {
  const time = Date.parse(stamp)
  // The pattern also lets impossible dates through, such as month 13; formatting one would throw,
  // so the stamp stays as it is.
  return Number.isNaN(time) ? stamp : TIME_FORMAT.format(time)
}
