/**
 * What the map leaves to a thread of its own: making the graph that is drawn out of the store's, and laying it out. Nodes keep
 * their place when the graph comes again.
 */
import type { MemoryGraphTable, PackedMemoryGraph, ScopeInstance } from '../../../window-bridge/memory.ts'
import { type ForceGraph, nodeId, type StagedNode, toForceGraph } from './force-graph.ts'
import { GraphLayout } from './layout.ts'
import { type Dimensions, placeNodes } from './placement.ts'

export type NewPage = ScopeInstance & { key: string; title: string; updatedAt: number }

export type GraphTask =
  | { task: 'load'; packed: PackedMemoryGraph }
  | { task: 'stage'; staged: StagedNode[] }
  /** A page for a title that links name: they lead to it from now on. */
  | { task: 'add'; page: NewPage }
  | { task: 'arrange'; dimensions: Dimensions }
  /** Holds a node at a place, or lets it go. */
  | { task: 'hold'; node: number; place: number[] | null }

/** `revision` tells to which graph positions belong. */
export type GraphNews =
  | { news: 'graph'; revision: number; graph: LoadedGraph }
  | { news: 'positions'; revision: number; dimensions: Dimensions; positions: Float32Array; resting: boolean }
  | { news: 'failure'; error: string }

export type LoadedGraph = ForceGraph & {
  /** The scope file of each memory: the first so many nodes are memories. */
  files: ScopeInstance[]
  fileOf: Uint32Array
  /** All that are stored, also those that are not drawn. */
  edges: number
  /** How many links lead to each title that no page bears. */
  references: Map<string, number>
}

/** Null for a node that is no memory. */
export function memoryAt(
  { nodes, files, fileOf }: LoadedGraph,
  node: number,
): (ScopeInstance & { key: string }) | null {
  const file = files[fileOf[node] ?? -1]
  return file ? { ...file, key: nodes.id[node]!.slice(nodeId(file, '').length) } : null
}

const NEWS_EVERY_MS = 30
/** The others follow a node that is dragged only where that is fluent. */
const FLUENT_STEP_MS = 60
/** Enough for a few new nodes to find their place without moving the rest far. */
const ALPHA_OF_CHANGE = 0.1

export class GraphWork {
  readonly #tell: (news: GraphNews) => void
  readonly #now: () => number
  readonly #layouts = new Map<Dimensions, GraphLayout>()
  #table: MemoryGraphTable | null = null
  #staged: StagedNode[] = []
  #graph: ForceGraph | null = null
  #revision = 0
  #dimensions: Dimensions = 2
  #timer: ReturnType<typeof setTimeout> | undefined
  #stepMs = 0
  #heldNode: number | null = null
  #lastTask: Promise<void> = Promise.resolve()

  constructor(tell: (news: GraphNews) => void, now: () => number) {
    this.#tell = tell
    this.#now = now
  }

  /** One after the other: a page that is created while the graph comes again has its place on the new one. */
  take(task: GraphTask): Promise<void> {
    const taken = this.#lastTask.then(() => this.#take(task))
    this.#lastTask = taken.catch(() => {})
    return taken
  }

  async #take(task: GraphTask) {
    if (task.task === 'load') this.#table = await unpack(task.packed)
    if (task.task === 'add' && this.#table && addPage(this.#table, task.page)) {
      // It stands where its title stood.
      const { id } = this.#graph!.nodes
      const ghost = id.indexOf(task.page.title)
      if (ghost !== -1) id[ghost] = nodeId(task.page, task.page.key)
    }
    if (task.task === 'stage') this.#staged = task.staged
    if (task.task === 'arrange') this.#dimensions = task.dimensions
    if (task.task === 'hold') {
      // What is held is let go again, also when the steps have become slow meanwhile.
      if (this.#stepMs > FLUENT_STEP_MS && task.node !== this.#heldNode) return
      this.#heldNode = task.place && task.node
      this.#layouts.get(this.#dimensions)?.hold(task.node, task.place)
    } else if (task.task !== 'arrange') this.#draw()
    this.#arrange()
  }

  #draw() {
    const table = this.#table
    if (!table) return
    const before = this.#graph
    const graph = toForceGraph(table, this.#staged)
    this.#graph = graph
    this.#revision++
    for (const [dimensions, layout] of this.#layouts) {
      this.#layouts.set(dimensions, this.#layOutAgain(graph, before!.nodes.id, layout, dimensions))
    }
    const loaded: LoadedGraph = {
      ...graph,
      files: table.files,
      fileOf: Uint32Array.from(table.nodes.file),
      edges: table.edges.source.length,
      references: countReferences(table),
    }
    this.#tell({ news: 'graph', revision: this.#revision, graph: loaded })
  }

  /** Shows where the nodes are, and goes on moving them. */
  #arrange() {
    if (!this.#graph) return
    const dimensions = this.#dimensions
    if (!this.#layouts.has(dimensions)) {
      const positions = placeNodes(this.#graph, dimensions)
      this.#layouts.set(dimensions, new GraphLayout(positions, this.#graph, dimensions, this.#now))
    }
    this.#tellPositions()
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#step())
  }

  #step() {
    const layout = this.#layouts.get(this.#dimensions)!
    const startedAt = this.#now()
    for (let steps = 1; !layout.resting; steps++) {
      layout.step()
      const passed = this.#now() - startedAt
      this.#stepMs = passed / steps
      if (passed < NEWS_EVERY_MS) continue
      this.#timer = setTimeout(() => this.#step())
      break
    }
    this.#tellPositions()
  }

  #tellPositions() {
    const { positions, resting } = this.#layouts.get(this.#dimensions)!
    const where = { revision: this.#revision, dimensions: this.#dimensions }
    this.#tell({ news: 'positions', ...where, positions: positions.slice(), resting })
  }

  #layOutAgain(graph: ForceGraph, idsBefore: string[], before: GraphLayout, dimensions: Dimensions) {
    const positions = placeNodes(graph, dimensions)
    const known = new Map(idsBefore.map((id, node) => [id, before.positions.subarray(node * dimensions)]))
    const isNew = graph.nodes.id.map((id, node) => {
      const place = known.get(id)
      if (place) positions.set(place.subarray(0, dimensions), node * dimensions)
      return !place
    })
    // What is new comes to where it is linked.
    const { source, target } = graph.links
    for (const [link, from] of source.entries()) {
      const to = target[link]!
      if (isNew[from] === isNew[to]) continue
      const [arrived, there] = isNew[from] ? [from, to] : [to, from]
      positions.copyWithin(arrived * dimensions, there * dimensions, (there + 1) * dimensions)
    }
    // Nodes that were still on their way go on.
    const alpha = Math.max(before.alpha, isNew.includes(true) ? ALPHA_OF_CHANGE : 0)
    return new GraphLayout(positions, graph, dimensions, this.#now, alpha)
  }
}

async function unpack(packed: PackedMemoryGraph): Promise<MemoryGraphTable> {
  const bytes = Uint8Array.from(atob(packed), (character) => character.charCodeAt(0))
  const text = new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip'))
  return (await new Response(text).json()) as MemoryGraphTable
}

function countReferences({ nodes, others, edges }: MemoryGraphTable): Map<string, number> {
  const references = new Map<string, number>()
  for (const [edge, target] of edges.target.entries()) {
    if (edges.resolved[edge]) continue
    const title = others[target - nodes.key.length]!
    references.set(title, (references.get(title) ?? 0) + 1)
  }
  return references
}

/** False when it is there already. */
function addPage(
  { files, nodes, others, edges }: MemoryGraphTable,
  { scope, scopeId, key, title, updatedAt }: NewPage,
): boolean {
  let file = files.findIndex((known) => known.scope === scope && known.scopeId === scopeId)
  if (file === -1) file = files.push({ scope, scopeId }) - 1
  if (nodes.key.some((known, node) => known === key && nodes.file[node] === file)) return false
  const added = nodes.key.length
  const wanted = added + others.indexOf(title)
  let degree = 0
  for (const [edge, target] of edges.target.entries()) {
    // The other names are counted on from the nodes, of which there is one more now.
    if (edges.source[edge]! >= added) edges.source[edge]!++
    if (target < added) continue
    const leadsToPage = target === wanted && !edges.resolved[edge]
    edges.target[edge] = leadsToPage ? added : target + 1
    if (!leadsToPage) continue
    edges.resolved[edge] = 1
    degree++
  }
  for (const [column, value] of Object.entries({ file, key, title: key, updatedAt, degree, qualityScore: 0 })) {
    ;(nodes[column as keyof typeof nodes] as unknown[]).push(value)
  }
  return true
}
