/**
 * Where the nodes of a map lie before any force has moved them: each beside those that it is linked with, and groups beside
 * the groups that they are linked with. Of a large graph this is most of what the user sees, since its forces take long.
 */
import { findGroups, type Links } from './communities.ts'
import type { ForceGraph } from './force-graph.ts'

export type Dimensions = 2 | 3

/** About as far apart as the forces leave the nodes. */
const SPACING = 36
/** A map is wider than high. */
const STRETCH = 1.3
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))
const GOLDEN_PART = 0.618034

/** Things with the links between them: nodes, or groups of what the level below holds. `sizes` counts their nodes. */
type Level = { sizes: ArrayLike<number>; links: Links; groups: Uint32Array }

/** The coordinates of each node in turn. */
export function placeNodes({ nodes, links }: ForceGraph, dimensions: Dimensions): Float32Array {
  const levels = buildLevels(nodes.community, links)
  let centres = new Float64Array(dimensions)
  for (const { sizes, groups } of levels.reverse()) centres = spreadGroups(centres, sizes, groups, dimensions)
  if (dimensions === 3) return Float32Array.from(centres)
  return Float32Array.from(centres, (value, place) => (place % 2 === 0 ? value * STRETCH : value / STRETCH))
}

/** From the nodes upwards, until everything is one group. */
function buildLevels(community: Uint32Array, links: Links): Level[] {
  const sizes = new Float64Array(community.length).fill(1)
  const loners = community.map((number, node) => number || community.length + node)
  const levels: Level[] = [{ sizes, links, groups: numbered(loners) }]
  for (;;) {
    const below = levels.at(-1)!
    const above = joinGroups(below)
    const count = above.sizes.length
    if (count <= 1) return levels
    const labels = findGroups(
      new Uint32Array(count).map((_, thing) => thing),
      above.links,
    )
    const groups = numbered(labels)
    const isLast = groups.reduce((most, group) => Math.max(most, group), 0) + 1 > 0.9 * count
    levels.push({ ...above, groups: isLast ? groups.fill(0) : groups })
    if (isLast) return levels
  }
}

/** The labels as numbers without gaps. */
function numbered(labels: Uint32Array): Uint32Array {
  const numbers = new Map<number, number>()
  return labels.map((label) => {
    const known = numbers.get(label)
    if (known !== undefined) return known
    numbers.set(label, numbers.size)
    return numbers.size - 1
  })
}

function joinGroups({ sizes, links, groups }: Level) {
  const count = groups.reduce((most, group) => Math.max(most, group), 0) + 1
  const joined = new Float64Array(count)
  for (const [thing, group] of groups.entries()) joined[group]! += sizes[thing]!
  const ends = (list: ArrayLike<number>) => Uint32Array.from(list, (end) => groups[end]!)
  return { sizes: joined, links: { source: ends(links.source), target: ends(links.target), weight: links.weight } }
}

/** Places the members of each group around its centre, the largest in the middle. */
function spreadGroups(centres: Float64Array, sizes: ArrayLike<number>, groups: Uint32Array, dimensions: Dimensions) {
  const largestFirst = Uint32Array.from(groups.keys()).sort((a, b) => sizes[b]! - sizes[a]! || a - b)
  const inMiddle = new Float64Array(centres.length / dimensions)
  const inside = new Float64Array(inMiddle.length)
  const turns = new Uint32Array(inMiddle.length)
  const places = new Float64Array(sizes.length * dimensions)
  const radius = (size: number) => radiusOf(size, dimensions)
  for (const member of largestFirst) {
    const group = groups[member]!
    const size = sizes[member]!
    const turn = turns[group]!++
    if (turn === 0) inMiddle[group] = size
    // Beyond all that lies further inside, and never over what is in the middle.
    const distance = turn && Math.max(radius(inside[group]! + size / 2), radius(inMiddle[group]!) + radius(size))
    const direction = directionOf(turn, dimensions)
    for (let axis = 0; axis < dimensions; axis++) {
      places[member * dimensions + axis] = centres[group * dimensions + axis]! + distance * direction[axis]!
    }
    inside[group]! += size
  }
  return places
}

/** Of the disc or ball in which so many nodes have room. */
function radiusOf(nodes: number, dimensions: Dimensions): number {
  return SPACING * (dimensions === 2 ? Math.sqrt(nodes / Math.PI) : Math.cbrt((nodes * 3) / (4 * Math.PI)))
}

/** Along a spiral, or a ball that is wound of one: as evenly as the seeds of a sunflower. */
function directionOf(turn: number, dimensions: Dimensions): number[] {
  const angle = turn * GOLDEN_ANGLE
  if (dimensions === 2) return [Math.cos(angle), Math.sin(angle)]
  const height = 1 - 2 * ((turn * GOLDEN_PART) % 1)
  const around = Math.sqrt(1 - height ** 2)
  return [around * Math.cos(angle), around * Math.sin(angle), height]
}
