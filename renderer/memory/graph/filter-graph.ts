/** Which nodes of the map are shown, and which of them are meant. Both are one pass over the nodes. */
import type { ForceGraph } from './force-graph.ts'
import { ALL_SCOPES, type GraphScope } from './scopes.ts'

export type GraphFilter = {
  visibleScopes: ReadonlySet<GraphScope>
  /** Links of the whole stored graph count, not only those that are drawn. */
  degreeThreshold: number
  /** The part of the best score that a node must have. */
  qualityFloor: number
}

/** 1 for each node that is shown. A link is shown when both its nodes are. */
export function filterGraph({ nodes }: ForceGraph, filter: GraphFilter): Uint8Array {
  const isVisible = ALL_SCOPES.map((scope) => filter.visibleScopes.has(scope))
  const worst = filter.qualityFloor * highestQuality(nodes)
  return nodes.scope.map((scope, node) => {
    const isShown =
      isVisible[scope]! && nodes.degree[node]! >= filter.degreeThreshold && nodes.qualityScore[node]! >= worst
    return isShown ? 1 : 0
  })
}

export function highestQuality({ qualityScore }: ForceGraph['nodes']): number {
  return qualityScore.reduce((highest, score) => Math.max(highest, score), 1)
}

/**
 * 1 for each node that the search or the chosen neighbourhood means, and for its neighbours. Null when everything is meant
 * alike.
 */
export function findFocus(
  { nodes, links }: ForceGraph,
  { searchQuery, neighborhoodFilter }: { searchQuery: string; neighborhoodFilter: string | null },
): Uint8Array | null {
  const query = searchQuery.trim().toLowerCase()
  if (!query && neighborhoodFilter === null) return null
  const direct = new Uint8Array(nodes.id.length)
  if (query) {
    for (let node = 0; node < direct.length; node++)
      if (nodes.title[node]!.toLowerCase().includes(query)) direct[node] = 1
  }
  const centre = neighborhoodFilter === null ? -1 : nodes.id.indexOf(neighborhoodFilter)
  if (centre !== -1) direct[centre] = 1
  const focus = direct.slice()
  for (let link = 0; link < links.source.length; link++) {
    const from = links.source[link]!
    const to = links.target[link]!
    if (direct[from]) focus[to] = 1
    if (direct[to]) focus[from] = 1
  }
  return focus
}
