/** The map as the canvases see it: the graph, and where its nodes are while they move. */
import type { PackedMemoryGraph } from '../../window-bridge/memory.ts'
import type { StagedNode } from './graph/force-graph.ts'
import type { GraphNews, GraphTask, LoadedGraph, NewPage } from './graph/graph-work.ts'
import type { Dimensions } from './graph/placement.ts'

/** Does the `GraphWork` beside the page. */
export interface GraphThread {
  send(task: GraphTask): void
  end(): void
}
export type StartGraphThread = (hear: (news: GraphNews) => void) => GraphThread

type Listeners = { graph(graph: LoadedGraph): void; failure(error: string): void }

export class LiveMap {
  /** The graph to which `positions` belong, and how many coordinates each node has there. */
  placed: { graph: LoadedGraph; dimensions: Dimensions; positions: Float32Array; resting: boolean } | null = null
  readonly #thread: GraphThread
  readonly #listeners: Listeners
  readonly #watchers = new Set<() => void>()
  #graph: LoadedGraph | null = null
  #revision = 0

  constructor(start: StartGraphThread, listeners: Listeners) {
    this.#listeners = listeners
    this.#thread = start((news) => this.#take(news))
  }

  load(packed: PackedMemoryGraph): void {
    this.#thread.send({ task: 'load', packed })
  }

  stage(staged: StagedNode[]): void {
    this.#thread.send({ task: 'stage', staged })
  }

  addPage(page: NewPage): void {
    this.#thread.send({ task: 'add', page })
  }

  arrange(dimensions: Dimensions): void {
    this.#thread.send({ task: 'arrange', dimensions })
  }

  /** Holds a node where it is dragged, or lets it go with null. */
  hold(node: number, place: number[] | null): void {
    if (place && this.placed) {
      const positions = this.placed.positions.slice() // who compares them sees that they have changed
      positions.set(place, node * this.placed.dimensions)
      this.placed.positions = positions
    }
    this.#thread.send({ task: 'hold', node, place })
  }

  /** Calls back whenever nodes have moved. */
  watch(moved: () => void): () => void {
    this.#watchers.add(moved)
    return () => this.#watchers.delete(moved)
  }

  end(): void {
    this.#thread.end()
  }

  #take(news: GraphNews) {
    if (news.news === 'failure') return this.#listeners.failure(news.error)
    if (news.news === 'graph') {
      this.#graph = news.graph
      this.#revision = news.revision
      return
    }
    const { dimensions, positions, resting, revision } = news
    if (!this.#graph || revision !== this.#revision) return
    const isNew = this.placed?.graph !== this.#graph
    this.placed = { graph: this.#graph, dimensions, positions, resting }
    // The graph is shown together with its first places.
    if (isNew) this.#listeners.graph(this.#graph)
    for (const moved of this.#watchers) moved()
  }
}
