/** Finds conversations that belong together: they speak of the same things, or mean much the same. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MemoryEntry } from '../../../window-bridge/memory.ts'
import { cosineSimilarity } from '../embedding/vectors.ts'
import { UnionFind } from './union-find.ts'

export type RemSource = { entry: MemoryEntry; wikilinks: string[]; embedding: number[] | null }
/** `sharedWikilinks` are common to all members. */
export type RemCluster = { sources: RemSource[]; sharedWikilinks: string[] }

type ClusterRules = {
  minClusterSize: number
  /** What joins two notes. */
  minSharedWikilinks: number
  /** What joins two notes that no link has joined to others. */
  minCosine: number
  signal: AbortSignal
}

/** The largest first. */
export async function clusterSources(sources: RemSource[], rules: ClusterRules): Promise<RemCluster[]> {
  const byLinks = groupByLinks(sources, rules)
  const joined = new Set(byLinks.flat())
  const rest = sources.filter((source) => !joined.has(source))
  return [...byLinks, ...(await groupByMeaning(rest, rules))]
    .filter((group) => group.length >= rules.minClusterSize)
    .map(createCluster)
    .sort((a, b) => b.sources.length - a.sources.length || b.sharedWikilinks.length - a.sharedWikilinks.length)
}

export function createCluster(members: RemSource[]): RemCluster {
  const sources = members.toSorted((a, b) => a.entry.key.localeCompare(b.entry.key))
  const sharedWikilinks = sources
    .map(({ wikilinks }) => wikilinks)
    .reduce((shared, links) => {
      const known = new Set(links)
      return shared.filter((link) => known.has(link))
    })
  return { sources, sharedWikilinks }
}

function groupByLinks(sources: RemSource[], { minSharedWikilinks }: ClusterRules): RemSource[][] {
  const holders = new Map<string, number[]>()
  for (const [place, { wikilinks }] of sources.entries()) {
    for (const link of wikilinks) {
      const places = holders.get(link)
      if (places) places.push(place)
      else holders.set(link, [place])
    }
  }
  const groups = new UnionFind<RemSource>()
  for (const [place, source] of sources.entries()) {
    const shared = new Uint32Array(sources.length)
    for (const link of source.wikilinks) for (const holder of holders.get(link)!) shared[holder]!++
    for (let other = place + 1; other < sources.length; other++) {
      if (shared[other]! >= minSharedWikilinks) groups.union(source, sources[other]!)
    }
  }
  return membersOf(groups, sources)
}

/** Half a million comparisons at worst, so the rest of the app gets its turn in between. */
async function groupByMeaning(sources: RemSource[], { minCosine, signal }: ClusterRules): Promise<RemSource[][]> {
  const groups = new UnionFind<RemSource>()
  const compared: { source: RemSource; embedding: number[] }[] = []
  for (const source of sources) {
    const { embedding } = source
    if (!embedding) continue
    for (const other of compared) {
      if (cosineSimilarity(other.embedding, embedding) >= minCosine) groups.union(other.source, source)
    }
    compared.push({ source, embedding })
    await nextTurn(undefined, { signal })
  }
  return membersOf(groups, sources)
}

/** Whoever is alone forms no group. */
function membersOf(groups: UnionFind<RemSource>, sources: RemSource[]): RemSource[][] {
  const members = Map.groupBy(sources, (source) => groups.find(source))
  return [...members.values()].filter(({ length }) => length > 1)
}
