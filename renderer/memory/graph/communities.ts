/** Links between nodes, each named by its place in the list of nodes. */
export type Links = { source: ArrayLike<number>; target: ArrayLike<number>; weight: ArrayLike<number> }

/**
 * Groups of nodes that are linked with each other more than with others. Answers the number of each node's group: 1 for the
 * largest, 0 for nodes whose group is too small to be one. Each node takes over and over the label that weighs most among
 * its neighbours.
 */
export function detectCommunities(
  ids: readonly string[],
  links: Links,
  { maxIterations = 12, minCommunitySize = 3 } = {},
): Uint32Array {
  // By character code, so that the same graph has the same groups in every language.
  const order = Uint32Array.from(ids.keys()).sort((a, b) => (ids[a]! < ids[b]! ? -1 : 1))
  return numberBySize(findGroups(order, links, maxIterations), minCommunitySize)
}

/** Answers a label for each node, which it shares with its group. In `order` the nodes begin, each with its place as label. */
export function findGroups(order: Uint32Array, links: Links, maxIterations = 12): Uint32Array {
  const labels = new Uint32Array(order.length)
  for (const [label, node] of order.entries()) labels[node] = label
  const neighbours = listNeighbours(order.length, links)
  for (let iteration = 0; iteration < maxIterations; iteration++) {
    if (!spreadLabels(order, labels, neighbours)) break
  }
  return labels
}

type Neighbours = { starts: Uint32Array; nodes: Uint32Array; weights: Float64Array }

/** The neighbours of node `n` stand from `starts[n]` to `starts[n + 1]`. */
function listNeighbours(count: number, { source, target, weight }: Links): Neighbours {
  const starts = new Uint32Array(count + 2)
  const isLoop = (link: number) => source[link] === target[link]
  for (let link = 0; link < source.length; link++) {
    if (isLoop(link)) continue
    starts[source[link]! + 2]!++
    starts[target[link]! + 2]!++
  }
  for (let node = 2; node < starts.length; node++) starts[node]! += starts[node - 1]!
  // Filling moves each start on to where the next one was.
  const nodes = new Uint32Array(starts[count + 1]!)
  const weights = new Float64Array(nodes.length)
  const add = (node: number, neighbour: number, weight: number) => {
    const place = starts[node + 1]!++
    nodes[place] = neighbour
    weights[place] = weight
  }
  for (let link = 0; link < source.length; link++) {
    if (isLoop(link)) continue
    const counted = weight[link]! > 0 ? weight[link]! : 1
    add(source[link]!, target[link]!, counted)
    add(target[link]!, source[link]!, counted)
  }
  return { starts, nodes, weights }
}

/** One round. Answers whether any label changed. */
function spreadLabels(order: Uint32Array, labels: Uint32Array, { starts, nodes, weights }: Neighbours): boolean {
  const sums = new Float64Array(labels.length)
  let hasChanged = false
  for (const node of order) {
    const start = starts[node]!
    const end = starts[node + 1]!
    if (start === end) continue
    for (let place = start; place < end; place++) sums[labels[nodes[place]!]!]! += weights[place]!
    let best = labels[nodes[start]!]!
    for (let place = start; place < end; place++) {
      const label = labels[nodes[place]!]!
      if (sums[label]! > sums[best]! || (sums[label] === sums[best] && label < best)) best = label
    }
    for (let place = start; place < end; place++) sums[labels[nodes[place]!]!] = 0
    if (labels[node] === best) continue
    labels[node] = best
    hasChanged = true
  }
  return hasChanged
}

function numberBySize(labels: Uint32Array, minCommunitySize: number): Uint32Array {
  const sizes = new Uint32Array(labels.length)
  for (const label of labels) sizes[label]!++
  const communities = Uint32Array.from(sizes.keys())
    .filter((label) => sizes[label]! >= minCommunitySize)
    .sort((a, b) => sizes[b]! - sizes[a]! || a - b)
  const numbers = new Uint32Array(labels.length)
  for (const [place, label] of communities.entries()) numbers[label] = place + 1
  return labels.map((label) => numbers[label]!)
}
