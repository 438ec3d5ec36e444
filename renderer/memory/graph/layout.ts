import { forceLink, forceManyBody, forceSimulation, forceX, forceY, forceZ } from 'd3-force-3d'
import type { ForceGraph } from './force-graph.ts'
import type { Dimensions } from './placement.ts'

const CHARGE = -120
const LINK_DISTANCE = { 2: 45, 3: 50 }
const MAX_TICKS = { 2: 200, 3: 150 }
/** Then everything rests, however many nodes there are. */
const MAX_MS = 20_000
/** Keeps what has no links from drifting out of sight. A map is wider than high. */
const PULL = { x: 0.14, y: 0.24, z: 0.14 }
/** More nodes are placed so well that strong forces would only blur the picture in the few steps that they get. */
const GENTLE_FROM = 3_000
const ALPHA_AT_REST = 0.001
/** The others make room for a node that is dragged. */
const ALPHA_OF_DRAG = 0.3

/** Of a map so small that all its titles are read at once, none may lie over another. */
const MAX_READ_TITLES = 150
const TITLE = { perCharacter: 3.7, most: 60, height: 17 }

type Body = { x: number; y: number; z: number; fx?: number | null; fy?: number | null; fz?: number | null }

/** Moves the nodes by the forces between them, step by step, until they rest. */
export class GraphLayout {
  /** The coordinates of each node in turn. */
  readonly positions: Float32Array
  readonly #dimensions: Dimensions
  readonly #simulation: ReturnType<typeof forceSimulation<Body>>
  readonly #now: () => number
  #ticksLeft: number
  #endsAt: number

  /** With `alpha` 0 the nodes rest where they are; the more of it, the farther they move. */
  constructor(positions: Float32Array, graph: ForceGraph, dimensions: Dimensions, now: () => number, alpha = 1) {
    const { links } = graph
    const titles = graph.nodes.title
    this.positions = positions
    this.#dimensions = dimensions
    this.#now = now
    this.#ticksLeft = alpha && MAX_TICKS[dimensions]
    this.#endsAt = now() + MAX_MS
    const at = (node: number, axis: number) => (axis < dimensions ? positions[node * dimensions + axis]! : 0)
    const count = positions.length / dimensions
    const bodies = Array.from(
      { length: count },
      (_, node): Body => ({ x: at(node, 0), y: at(node, 1), z: at(node, 2) }),
    )
    const springs = Array.from(links.source, (source, link) => ({ source, target: links.target[link]! }))
    this.#simulation = forceSimulation(bodies, dimensions)
      .stop()
      .alpha(Math.min(alpha, GENTLE_FROM / count))
      .alphaDecay(1 - ALPHA_AT_REST ** (1 / MAX_TICKS[dimensions]))
      .force('charge', forceManyBody().strength(CHARGE))
      .force('link', forceLink(springs).distance(LINK_DISTANCE[dimensions]))
      .force('x', forceX().strength(PULL.x))
      .force('y', forceY().strength(dimensions === 2 ? PULL.y : PULL.x))
    if (dimensions === 3) this.#simulation.force('z', forceZ().strength(PULL.z))
    else if (count <= MAX_READ_TITLES) this.#simulation.force('titles', () => partTitles(bodies, titles))
  }

  get resting(): boolean {
    return this.#ticksLeft <= 0 || this.#now() >= this.#endsAt
  }

  /** How far the nodes still move; 0 at rest. */
  get alpha(): number {
    return this.resting ? 0 : this.#simulation.alpha()
  }

  step(): void {
    this.#simulation.tick()
    this.#ticksLeft--
    const { positions } = this
    const dimensions = this.#dimensions
    for (const [node, { x, y, z }] of this.#simulation.nodes().entries()) {
      positions[node * dimensions] = x
      positions[node * dimensions + 1] = y
      if (dimensions === 3) positions[node * 3 + 2] = z
    }
  }

  /** Holds a node where the user has dragged it, until it is let go with null. */
  hold(node: number, place: readonly number[] | null): void {
    const body = this.#simulation.nodes()[node]
    if (!body) return
    const [x = null, y = null, z = null] = place ?? []
    Object.assign(body, { fx: x, fy: y, fz: z })
    this.#simulation.alpha(Math.max(this.#simulation.alpha(), ALPHA_OF_DRAG))
    this.#ticksLeft = MAX_TICKS[this.#dimensions]
    this.#endsAt = this.#now() + MAX_MS
  }
}

/** Each title stands below its node, in the middle. */
function partTitles(bodies: Body[], titles: string[]) {
  const halfWidth = (node: number) => (Math.min(TITLE.most, titles[node]!.length) * TITLE.perCharacter) / 2
  for (const [node, body] of bodies.entries()) {
    for (let other = node + 1; other < bodies.length; other++) {
      const neighbour = bodies[other]!
      const across = neighbour.x - body.x
      const down = neighbour.y - body.y
      const overlapX = halfWidth(node) + halfWidth(other) + 4 - Math.abs(across)
      const overlapY = TITLE.height - Math.abs(down)
      if (overlapX <= 0 || overlapY <= 0) continue
      // The shorter way apart.
      const axis = overlapY < overlapX ? 'y' : 'x'
      const push = (Math.min(overlapX, overlapY) / 4) * (neighbour[axis] < body[axis] ? -1 : 1)
      body[axis] -= push
      neighbour[axis] += push
    }
  }
}
