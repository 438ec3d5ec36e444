import type { MemoryGraphTable } from '../../../window-bridge/memory.ts'

export const MAX_EDGES_PER_NODE = 4

/**
 * The places of the edges that are drawn, the heaviest first: no end has more than a few, since the map of a dense graph
 * would show nothing but lines. `ends` is how many things edges may lead to.
 */
export function pruneEdges({ source, target, weight }: MemoryGraphTable['edges'], ends: number): Uint32Array {
  const heaviestFirst = Uint32Array.from(source.keys()).sort((a, b) => weight[b]! - weight[a]! || a - b)
  const kept = new Uint8Array(ends)
  return heaviestFirst.filter((edge) => {
    const from = source[edge]!
    const to = target[edge]!
    if (kept[from]! >= MAX_EDGES_PER_NODE || kept[to]! >= MAX_EDGES_PER_NODE) return false
    kept[from]!++
    kept[to]!++
    return true
  })
}
