/**
 * The graph that the map draws, made of the store's. Both come as lists side by side: one pass over the records of 100,000
 * nodes would take too long for a key in the search field.
 */
import type { MemoryGraphTable, ScopeInstance } from '../../../window-bridge/memory.ts'
import { detectCommunities } from './communities.ts'
import { pruneEdges } from './prune-edges.ts'
import { ALL_SCOPES, GHOST } from './scopes.ts'

export type ForceGraph = {
  /** Memories in the order of the store, then candidates that wait, then titles that no page bears. */
  nodes: {
    /** `<scope>:<scopeId>:<key>`, `staged:<id>`, or the title. */
    id: string[]
    title: string[]
    /** Places in `ALL_SCOPES`. */
    scope: Uint8Array
    updatedAt: Float64Array
    degree: Uint32Array
    qualityScore: Float32Array
    /** 0 is none. */
    community: Uint32Array
  }
  /** From node to node, by their places. */
  links: ForceLinks
}
export type ForceLinks = { source: Uint32Array; target: Uint32Array; resolved: Uint8Array; weight: Float32Array }

/** A candidate that waits for promotion. It is drawn like a title that no page bears. */
export type StagedNode = { id: string; key: string; updatedAt: number }

const NOWHERE = -1

export function toForceGraph(table: MemoryGraphTable, staged: readonly StagedNode[] = []): ForceGraph {
  const { files, nodes, others, edges } = table
  const ids = nodes.key.map((key, node) => nodeId(files[nodes.file[node]!]!, key))
  const kept = pruneEdges(edges, ids.length + others.length)

  /** Of each end that an edge may have. */
  const drawnAs = new Int32Array(ids.length + others.length).fill(NOWHERE)
  const placeOfOther = new Map(others.map((name, place) => [name, ids.length + place]))
  for (const [node, id] of ids.entries()) {
    drawnAs[node] = node
    const sameName = placeOfOther.get(id) // a title may be written like an id
    if (sameName !== undefined) drawnAs[sameName] = node
  }
  const communities = detectCommunities(ids, toLinks(edges, kept, drawnAs))

  const ghosts: string[] = []
  for (const edge of kept) {
    const target = edges.target[edge]!
    if (edges.resolved[edge] || drawnAs[target] !== NOWHERE) continue
    drawnAs[target] = ids.length + staged.length + ghosts.length
    ghosts.push(others[target - ids.length]!)
  }

  const scopes = files.map(({ scope }) => ALL_SCOPES.indexOf(scope))
  const count = ids.length + staged.length + ghosts.length
  /** What is no memory has 0. */
  const fill = <List extends { set(values: ArrayLike<number>): void }>(list: List, values: ArrayLike<number>) => {
    list.set(values)
    return list
  }
  const scope = new Uint8Array(count).fill(GHOST)
  for (const [node, file] of nodes.file.entries()) scope[node] = scopes[file]!
  return {
    nodes: {
      id: [...ids, ...staged.map(({ id }) => `staged:${id}`), ...ghosts],
      title: [...nodes.title, ...staged.map(({ key }) => key), ...ghosts],
      scope,
      updatedAt: fill(new Float64Array(count), [...nodes.updatedAt, ...staged.map(({ updatedAt }) => updatedAt)]),
      degree: fill(new Uint32Array(count), nodes.degree),
      qualityScore: fill(new Float32Array(count), nodes.qualityScore),
      community: fill(new Uint32Array(count), communities),
    },
    links: toLinks(edges, kept, drawnAs),
  }
}

export function nodeId({ scope, scopeId }: ScopeInstance, key: string): string {
  return `${scope}:${scopeId}:${key}`
}

/** Of the given edges those whose ends are both drawn. */
function toLinks(edges: MemoryGraphTable['edges'], kept: Uint32Array, drawnAs: Int32Array): ForceLinks {
  const drawn = kept.filter(
    (edge) => drawnAs[edges.source[edge]!] !== NOWHERE && drawnAs[edges.target[edge]!] !== NOWHERE,
  )
  const ends = (list: number[]) => drawn.map((edge) => drawnAs[list[edge]!]!)
  return {
    source: ends(edges.source),
    target: ends(edges.target),
    resolved: Uint8Array.from(drawn, (edge) => edges.resolved[edge]!),
    weight: Float32Array.from(drawn, (edge) => edges.weight[edge]!),
  }
}
