/** The map on its canvas: what is seen of it, and what pointer and keyboard do there. */
import { type Selection, select } from 'd3-selection'
import 'd3-transition' // lets the view glide to a node
import { type ZoomBehavior, type ZoomTransform, zoom, zoomIdentity } from 'd3-zoom'
import type { LiveMap } from '../live-map.ts'
import { DistantMap } from './distant-map.ts'
import type { View } from './map-look.ts'
import { paintMap, radiusOf } from './paint-map.ts'
import type { Scene } from './scene.ts'

/** What is brought into the middle is opened beside the map, in a panel that covers this much of it. */
const SIDE_PANEL_WIDTH = 360
const CENTRING = { ms: 700, zoom: 2.4 }
const ZOOM_RANGE: [number, number] = [0.01, 12]
/** Seen whole, a small map is not blown up beyond this. */
const MAX_FITTING_ZOOM = 2.1
const FITTING_MARGIN = { x: 64, y: 36 }
/** Pixels around a node in which it is still hit. */
const REACH = 4
/** A press that moves farther is no click. */
const CLICK_SLACK = 4
const KEY_STEP = 60
const KEY_ZOOM = 1.4

type Options = {
  map: LiveMap
  /** A node was pressed and let go where it was. */
  pressed: (id: string) => void
  /** The pointer is over a node, or over none any more. */
  pointed: (node: { title: string; x: number; y: number } | null) => void
  /** There is a picture. */
  painted: () => void
  /** False for those who want no motion. */
  glides: boolean
}

export class FlatMap {
  readonly #canvas: HTMLCanvasElement
  readonly #options: Options
  readonly #selection: Selection<HTMLCanvasElement, unknown, null, undefined>
  readonly #zoom: ZoomBehavior<HTMLCanvasElement, unknown>
  readonly #unwatch: () => void
  #transform: ZoomTransform = zoomIdentity
  #scene: Scene | null = null
  #size = { width: 0, height: 0 }
  /** Until the user moves the map, all of it is shown. */
  #isFitting = true
  #painting = 0
  readonly #distantMap = new DistantMap(() => this.#paintSoon())
  #drag: { node: number; fromX: number; fromY: number; isMoving: boolean } | null = null

  constructor(canvas: HTMLCanvasElement, options: Options) {
    this.#canvas = canvas
    this.#options = options
    this.#zoom = zoom<HTMLCanvasElement, unknown>()
      .scaleExtent(ZOOM_RANGE)
      .filter((event) => event.type === 'wheel' || (!event.button && !this.#drag))
      .on('zoom', ({ transform, sourceEvent }) => {
        if (sourceEvent) this.#isFitting = false
        this.#transform = transform
        options.pointed(null)
        this.#paintSoon()
      })
    this.#selection = select(canvas)
    this.#selection.call(this.#zoom).on('dblclick.zoom', null) // a double click is for nodes
    this.#unwatch = options.map.watch(() => {
      // Who wants no motion sees where the nodes start and where they come to rest.
      if (options.glides || options.map.placed?.resting || this.#drag) this.#moved()
    })
  }

  show(scene: Scene, size: { width: number; height: number }): void {
    if (scene.graph !== this.#scene?.graph) this.#drag = null // its number may be another node's now
    this.#scene = scene
    this.#size = size
    this.#moved()
  }

  /** False when the node is not in the picture. */
  centreOn(id: string): boolean {
    const positions = this.#positions
    const node = this.#scene?.graph.nodes.id.indexOf(id) ?? -1
    if (!positions || !this.#scene?.visible[node]) return false
    this.#isFitting = false
    const { width, height } = this.#size
    const free = { width: Math.max(width - SIDE_PANEL_WIDTH, width / 4), height }
    const target = this.#lookingAt(positions[node * 2]!, positions[node * 2 + 1]!, CENTRING.zoom, free)
    this.#selection
      .transition()
      .duration(this.#options.glides ? CENTRING.ms : 0)
      .call(this.#zoom.transform, target)
    return true
  }

  // ---- pointer

  press(event: PointerEvent): void {
    const node = event.button === 0 ? this.#nodeAt(event.offsetX, event.offsetY) : -1
    if (node === -1) return
    this.#canvas.setPointerCapture(event.pointerId)
    this.#drag = { node, fromX: event.offsetX, fromY: event.offsetY, isMoving: false }
  }

  move(event: PointerEvent): void {
    const drag = this.#drag
    if (!drag) {
      if (!event.buttons) this.#point(event.offsetX, event.offsetY)
      return
    }
    drag.isMoving ||= Math.hypot(event.offsetX - drag.fromX, event.offsetY - drag.fromY) > CLICK_SLACK
    if (!drag.isMoving || !this.#positions) return
    this.#isFitting = false
    this.#options.pointed(null)
    this.#options.map.hold(drag.node, this.#transform.invert([event.offsetX, event.offsetY]))
    this.#paintSoon()
  }

  release(): void {
    const drag = this.#drag
    this.#drag = null
    if (!drag || !this.#scene) return
    if (drag.isMoving) this.#options.map.hold(drag.node, null)
    else this.#options.pressed(this.#scene.graph.nodes.id[drag.node]!)
  }

  // ---- keyboard

  /** Answers whether the key means something here. */
  takeKey(key: string): boolean {
    const step = { ArrowLeft: [1, 0], ArrowRight: [-1, 0], ArrowUp: [0, 1], ArrowDown: [0, -1] }[key]
    const { k } = this.#transform
    if (step) this.#selection.call(this.#zoom.translateBy, (step[0]! * KEY_STEP) / k, (step[1]! * KEY_STEP) / k)
    else if (key === '+' || key === '=') this.#selection.call(this.#zoom.scaleBy, KEY_ZOOM)
    else if (key === '-') this.#selection.call(this.#zoom.scaleBy, 1 / KEY_ZOOM)
    else if (key === 'Enter') {
      const node = this.#nodeInMiddle()
      if (node !== -1) this.#options.pressed(this.#scene!.graph.nodes.id[node]!)
      return true
    } else return false
    this.#isFitting = false
    this.pointToMiddle()
    return true
  }

  /** Names the node that Enter opens. */
  pointToMiddle(): void {
    this.#name(this.#nodeInMiddle())
  }

  /** The nearest to it, of those that stand out when the user looks for something. */
  #nodeInMiddle(): number {
    const { focus } = this.#scene ?? {}
    return this.#nodeAt(this.#size.width / 2, this.#size.height / 2, Infinity, focus)
  }

  close(): void {
    this.#unwatch()
    this.#selection.interrupt().on('.zoom', null)
    this.#distantMap.close()
    cancelAnimationFrame(this.#painting)
  }

  // ---- picture

  /** Null while the places are those of another graph, or of the map in three dimensions. */
  get #positions(): Float32Array | null {
    const { placed } = this.#options.map
    return placed?.graph === this.#scene?.graph && placed?.dimensions === 2 ? placed.positions : null
  }

  #moved() {
    if (this.#isFitting) this.#fit()
    this.#paintSoon()
  }

  #fit() {
    const positions = this.#positions
    const { width, height } = this.#size
    if (!positions || !width || !height) return
    let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
    for (let node = 0; node < positions.length / 2; node++) {
      left = Math.min(left, positions[node * 2]!)
      right = Math.max(right, positions[node * 2]!)
      top = Math.min(top, positions[node * 2 + 1]!)
      bottom = Math.max(bottom, positions[node * 2 + 1]!)
    }
    if (left > right) return
    const across = (width - 2 * FITTING_MARGIN.x) / (right - left || 1)
    const down = (height - 2 * FITTING_MARGIN.y) / (bottom - top || 1)
    const k = Math.min(MAX_FITTING_ZOOM, across, down)
    this.#selection.call(this.#zoom.transform, this.#lookingAt((left + right) / 2, (top + bottom) / 2, k))
  }

  #lookingAt(x: number, y: number, k: number, { width, height } = this.#size): ZoomTransform {
    return zoomIdentity.translate(width / 2 - x * k, height / 2 - y * k).scale(k)
  }

  #paintSoon() {
    this.#painting ||= requestAnimationFrame(() => {
      this.#painting = 0
      const positions = this.#positions
      const context = this.#canvas.getContext('2d')
      if (!positions || !context || !this.#scene) return
      if (paintMap(context, this.#distantMap, this.#scene, positions, this.#view)) this.#options.painted()
    })
  }

  get #view(): View {
    const { x, y, k } = this.#transform
    return { x, y, k, ...this.#size, pixelRatio: devicePixelRatio }
  }

  #point(x: number, y: number) {
    const node = this.#nodeAt(x, y)
    this.#canvas.style.cursor = node === -1 ? 'grab' : 'pointer'
    this.#name(node)
  }

  #name(node: number) {
    const positions = this.#positions
    if (node === -1 || !positions) return this.#options.pointed(null)
    const [left, top] = this.#transform.apply([positions[node * 2]!, positions[node * 2 + 1]!])
    const radius = radiusOf(this.#scene!, node, this.#transform.k)
    this.#options.pointed({ title: this.#scene!.graph.nodes.title[node]!, x: left, y: top - radius })
  }

  /** The nearest node whose disc is at the point, or not farther from it than `reach`; -1 for none. Only `among` those with 1. */
  #nodeAt(x: number, y: number, reach = REACH, among: Uint8Array | null = null): number {
    const positions = this.#positions
    const scene = this.#scene
    if (!positions || !scene) return -1
    const { x: left, y: top, k } = this.#transform
    let nearest = -1
    let least = reach
    for (let node = 0; node < scene.visible.length; node++) {
      if (!scene.visible[node] || among?.[node] === 0) continue
      const distance = Math.hypot(positions[node * 2]! * k + left - x, positions[node * 2 + 1]! * k + top - y)
      if (distance > least + 14 * k) continue
      const beyond = distance - radiusOf(scene, node, k)
      if (beyond > least) continue
      nearest = node
      least = beyond
    }
    return nearest
  }
}
