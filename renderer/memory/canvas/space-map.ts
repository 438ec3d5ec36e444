/** The map in space: all nodes are one mesh and all links one set of lines, whatever their number. */
import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  InstancedBufferAttribute,
  InstancedBufferGeometry,
  LineSegments,
  Mesh,
  PerspectiveCamera,
  PlaneGeometry,
  ShaderMaterial,
  Scene as Space,
  Vector3,
  WebGLRenderer,
} from 'three'
import { OrbitControls } from 'three/addons/controls/OrbitControls.js'
import { COMMUNITY_COLORS, DIMMED_ALPHA, type Rgb, rgbOf } from '../graph/colors.ts'
import { GHOST } from '../graph/scopes.ts'
import type { LiveMap } from '../live-map.ts'
import { type LinkLook, readLinks } from './link-look.ts'
import { SLATE } from './map-look.ts'
import type { Scene } from './scene.ts'

/**
 * This multiplies the opacity a node gets from its quality, so a ghost lies between 0.45 × 0.35 ≈
 * 0.16 and 0.45.
 */
const GHOST_ALPHA = 0.45
const NODE_SIZE = 4
const LINK_LOOK: LinkLook = {
  plain: { least: 0.12, perWeight: 0.1, most: 0.4 },
  plainUnresolved: 0.1,
  inside: { least: 0.25, perWeight: 0.12, most: 0.5 },
  between: { least: 0.12, perWeight: 0.12, most: 0.5 },
  unresolved: 0.12,
}
/** Seen from farther away, or among more of them, links are fainter, or they would cover the nodes like fog. */
const FULL_LINKS_WITHIN = 1500
/**
 * Up to this many drawn links keep their full opacity. Beyond it the opacity falls in proportion:
 * 40,000 links are each drawn at a quarter of theirs.
 */
const MAX_FULL_LINKS = 10_000
/**
 * In degrees, from top to bottom. `#fit` and `#hit` turn half of it into radians, so they stay
 * right when it changes.
 */
const FIELD_OF_VIEW = 50
const CLICK_SLACK = 4

/** A ball is drawn on a small square that faces the user: thousands of real ones would be millions of triangles. */
const nodeMaterial = () =>
  new ShaderMaterial({
    transparent: true,
    vertexShader: `
      attribute vec3 place;
      attribute vec4 color;
      attribute float radius;
      attribute float standsOut;
      varying vec4 vColor;
      varying vec2 vPoint;
      void main() {
        vColor = color;
        vPoint = position.xy;
        vec4 centre = modelViewMatrix * vec4(place, 1.0);
        gl_Position = projectionMatrix * (centre + vec4(position.xy * radius, 0.0, 0.0));
        // What the user looks for lies in front of all the rest.
        if (standsOut > 0.5) gl_Position.z = 0.01 * gl_Position.z - 0.99 * gl_Position.w;
      }`,
    fragmentShader: `
      varying vec4 vColor;
      varying vec2 vPoint;
      void main() {
        float fromCentre = dot(vPoint, vPoint);
        if (fromCentre > 1.0) discard;
        vec3 normal = vec3(vPoint, sqrt(1.0 - fromCentre));
        float light = 0.55 + 0.5 * max(0.0, dot(normal, normalize(vec3(-0.4, 0.6, 0.8))));
        gl_FragColor = vec4(vColor.rgb * light, vColor.a);
      }`,
  })

/**
 * Links write no depth, so a faint link never hides what is drawn after it. The distance is put
 * into the shader with `.0` behind it to make it a float there, so the constant has to be a whole
 * number.
 */
const linkMaterial = () =>
  new ShaderMaterial({
    transparent: true,
    depthWrite: false,
    vertexShader: `
      attribute vec4 color;
      varying vec4 vColor;
      void main() {
        vec4 place = modelViewMatrix * vec4(position, 1.0);
        vColor = vec4(color.rgb, color.a * min(1.0, ${FULL_LINKS_WITHIN}.0 / length(place)));
        gl_Position = projectionMatrix * place;
      }`,
    fragmentShader: `
      varying vec4 vColor;
      void main() {
        gl_FragColor = vColor;
      }`,
  })

type Options = { map: LiveMap; pressed: (id: string) => void }

/**
 * `show` takes a scene and builds the buffers, and `#moved` fills in the places whenever the live
 * map reports new ones. Painting happens on request, not in a constant loop. Node numbers are
 * places in the graph, while the buffers go by drawing order; `#drawnNodes` and `#drawnEnds` lead
 * from the second to the first.
 */
export class SpaceMap {
  readonly #options: Options
  readonly #renderer: WebGLRenderer
  readonly #camera = new PerspectiveCamera(FIELD_OF_VIEW, 1, 1, 1e6)
  readonly #controls: OrbitControls
  readonly #space = new Space()
  readonly #nodes = new Mesh(new InstancedBufferGeometry(), nodeMaterial())
  readonly #links = new LineSegments(new BufferGeometry(), linkMaterial())
  readonly #unwatch: () => void
  readonly #listening = new AbortController()
  #scene: Scene | null = null
  /** Places in the graph. What stands out comes last, over what is dimmed. */
  #drawnNodes = new Uint32Array()
  /** The nodes at both ends of each link. */
  #drawnEnds = new Uint32Array()
  /**
   * While true, each move of the layout sets the camera anew. The user ends this for good by
   * turning the map or dragging a node.
   */
  #isFitting = true
  /**
   * The number of the requested frame, or 0 when none is waiting.
   */
  #painting = 0
  /**
   * The node held by the pointer, with the canvas point where the press began and the node's depth
   * on the screen at that time.
   */
  #press: { node: number; x: number; y: number; depth: number; isMoving: boolean } | null = null

  /** Throws where the system has no WebGL. */
  constructor(container: HTMLElement, options: Options) {
    this.#options = options
    this.#renderer = new WebGLRenderer({ antialias: true, alpha: true })
    this.#renderer.setPixelRatio(devicePixelRatio)
    container.append(this.#renderer.domElement)
    this.#listen(container)
    this.#controls = new OrbitControls(this.#camera, this.#renderer.domElement)
    // Only the user's own gestures fire `start`. The camera moves of `#fit` fire `change` alone,
    // so fitting does not switch itself off.
    this.#controls.addEventListener('start', () => {
      this.#isFitting = false
    })
    this.#controls.addEventListener('change', () => this.#paintSoon())
    for (const object of [this.#links, this.#nodes]) {
      // Culling goes by the bounds of the `position` attribute. For the nodes that is one small
      // square around the origin, and for the links it would be the bounds of an earlier layout,
      // so either could vanish while still in view.
      object.frustumCulled = false
      this.#space.add(object)
    }
    this.#unwatch = options.map.watch(() => this.#moved())
  }

  show(scene: Scene, { width, height }: { width: number; height: number }): void {
    this.#renderer.setSize(width, height)
    this.#camera.aspect = width / height
    this.#camera.updateProjectionMatrix()
    if (scene.graph !== this.#scene?.graph) this.#press = null // its number may be another node's now
    this.#scene = scene
    // Has to come before `#moved`, which writes into the buffers made here. Until places for this
    // graph exist, those buffers hold zeros.
    this.#color(scene)
    this.#moved()
  }

  /**
   * Stops whatever could still ask for a picture before the renderer is freed. Aborting takes off
   * all pointer listeners at once.
   */
  close(): void {
    this.#unwatch()
    this.#listening.abort()
    cancelAnimationFrame(this.#painting)
    this.#controls.dispose()
    for (const { geometry, material } of [this.#links, this.#nodes]) {
      geometry.dispose()
      material.dispose()
    }
    this.#renderer.dispose()
    this.#renderer.forceContextLoss() // browsers keep only a few, and free them late
    this.#renderer.domElement.remove()
  }

  // ---- picture

  get #positions(): Float32Array | null {
    // A layout counts only if it is of the graph on show and has three dimensions. With neither a
    // layout nor a scene both graphs are undefined and thus equal, but the check of the dimensions
    // still gives null.
    const { placed } = this.#options.map
    return placed?.graph === this.#scene?.graph && placed?.dimensions === 3 ? placed.positions : null
  }

  #color(scene: Scene) {
    const { graph, visible, focus, colors } = scene
    const { nodes, links } = graph
    this.#drawnNodes = listNodes(scene)
    // Numbers of links, not links themselves. A link with a hidden node at either end is left out.
    const drawnLinks = links.source
      .map((_, link) => link)
      .filter((link) => visible[links.source[link]!]! && visible[links.target[link]!]!)
    this.#drawnEnds = new Uint32Array(drawnLinks.length * 2)
    for (let place = 0; place < drawnLinks.length; place++) {
      this.#drawnEnds[place * 2] = links.source[drawnLinks[place]!]!
      this.#drawnEnds[place * 2 + 1] = links.target[drawnLinks[place]!]!
    }

    // Starting from 1 keeps the divisor below from being zero when no node is shown or all scores
    // are 0.
    const best = this.#drawnNodes.reduce((highest, node) => Math.max(highest, nodes.qualityScore[node]!), 1)
    const palette = colors.palette.map(rgbOf)
    const nodeColors = new Colors(this.#drawnNodes.length)
    const radii = new Float32Array(this.#drawnNodes.length)
    const standsOut = Float32Array.from(this.#drawnNodes, (node) => focus?.[node] ?? 0)
    for (let place = 0; place < radii.length; place++) {
      const node = this.#drawnNodes[place]!
      // A score of 0 gives 0.35, so that the node can still be seen; half of the best gives 0.675
      // and the best gives 1.
      const quality = 0.35 + 0.65 * Math.min(1, nodes.qualityScore[node]! / best)
      const alpha = nodes.scope[node] === GHOST ? GHOST_ALPHA * quality : quality
      nodeColors.add(palette[colors.of[node]!]!, focus && !focus[node] ? DIMMED_ALPHA : alpha)
      // The root flattens large degrees and the cube root does so again. Degrees 0 to 2 share the
      // least radius, about 5.8, and a degree of 100 gives only about 10.9.
      radii[place] = NODE_SIZE * Math.cbrt(Math.max(3, 2 * Math.sqrt(nodes.degree[node]!)))
    }
    // Two for each link, since each end is a vertex with a colour of its own. They follow the
    // order of `#drawnEnds`.
    const linkColors = new Colors(drawnLinks.length * 2)
    const { communityOf, alphaOf } = readLinks(scene, LINK_LOOK)
    const communities = COMMUNITY_COLORS.map(rgbOf)
    const crowding = Math.min(1, MAX_FULL_LINKS / drawnLinks.length)
    for (const link of drawnLinks) {
      // Community 0 takes the neutral colour. Higher numbers wrap around the 24 colours, so 25
      // looks like 1.
      const community = communityOf(link)
      const color = community ? communities[community % communities.length]! : SLATE
      const alpha = alphaOf(link, community) * crowding
      linkColors.add(color, alpha)
      linkColors.add(color, alpha)
    }

    // New ones each time, since the graphics card would keep what is only replaced in them.
    for (const { geometry } of [this.#nodes, this.#links]) geometry.dispose()
    // Its corners lie at -1 and 1, so the circle of radius 1 that the fragment shader keeps just
    // touches the edges, and `radius` scales it to size.
    const square = new PlaneGeometry(2, 2)
    this.#nodes.geometry = new InstancedBufferGeometry()
      .setIndex(square.index)
      .setAttribute('position', square.getAttribute('position'))
      .setAttribute('color', new InstancedBufferAttribute(nodeColors.values, 4))
      .setAttribute('radius', new InstancedBufferAttribute(radii, 1))
      .setAttribute('standsOut', new InstancedBufferAttribute(standsOut, 1))
      .setAttribute('place', new InstancedBufferAttribute(new Float32Array(this.#drawnNodes.length * 3), 3))
    this.#links.geometry = new BufferGeometry()
      .setAttribute('color', new BufferAttribute(linkColors.values, 4))
      .setAttribute('position', new BufferAttribute(new Float32Array(this.#drawnEnds.length * 3), 3))
  }

  /**
   * Does nothing while the layout belongs to another graph, since its numbers would then point at
   * the wrong nodes.
   */
  #moved() {
    const positions = this.#positions
    if (!positions || !this.#scene) return
    const place = this.#nodes.geometry.getAttribute('place')
    const ends = this.#links.geometry.getAttribute('position')
    copyPlaces(positions, this.#drawnNodes, place.array)
    copyPlaces(positions, this.#drawnEnds, ends.array)
    place.needsUpdate = true
    ends.needsUpdate = true
    if (this.#isFitting) this.#fit(positions)
    this.#paintSoon()
  }

  /**
   * Moves the camera back until a sphere around all nodes touches the edges of the view. With the
   * farthest node 100 away, that is (100 + 16) / sin 25° ≈ 274. Hidden nodes count too, so
   * filtering does not shift the view.
   */
  #fit(positions: Float32Array) {
    const centre = new Box3().setFromArray(positions).getCenter(new Vector3())
    const point = new Vector3()
    let farthest = 0
    for (let place = 0; place < positions.length; place += 3) {
      farthest = Math.max(farthest, point.fromArray(positions, place).distanceTo(centre))
    }
    const distance = (farthest + 4 * NODE_SIZE) / Math.sin((FIELD_OF_VIEW / 360) * Math.PI)
    this.#controls.target.copy(centre)
    this.#camera.position.copy(centre).setZ(centre.z + distance)
    this.#controls.update()
  }

  /**
   * Many calls before the next frame lead to one picture. The number is reset before rendering, so
   * that a later change can ask for a new frame.
   */
  #paintSoon() {
    this.#painting ||= requestAnimationFrame(() => {
      this.#painting = 0
      this.#renderer.render(this.#space, this.#camera)
    })
  }

  // ---- pointer

  /** Before the controls hear of it, which would turn the map while a node is dragged. */
  #listen(container: HTMLElement) {
    const options = { capture: true, signal: this.#listening.signal }
    container.addEventListener('pointerdown', (event) => this.#pressAt(event), options)
    container.addEventListener('pointermove', (event) => this.#move(event), options)
    for (const end of ['pointerup', 'pointercancel']) container.addEventListener(end, () => this.#release(), options)
  }

  #pressAt(event: PointerEvent) {
    const hit = event.button === 0 ? this.#hit(event.offsetX, event.offsetY) : null
    // The controls' own listener runs after this one and finds them switched off if a node was
    // hit. Elsewhere, or with another button, they turn the map as usual.
    this.#controls.enabled = hit === null
    if (hit) this.#press = { ...hit, x: event.offsetX, y: event.offsetY, isMoving: false }
  }

  #move({ offsetX: x, offsetY: y, buttons }: PointerEvent) {
    const press = this.#press
    if (!buttons) this.#renderer.domElement.style.cursor = this.#hit(x, y) ? 'pointer' : 'grab'
    if (!press) return
    // Once a drag, always a drag, even if the pointer comes back to where it began. Being off by 3
    // and 2 pixels is still a click; 3 and 3 is about 4.2 and starts a drag.
    press.isMoving ||= Math.hypot(x - press.x, y - press.y) > CLICK_SLACK
    if (!press.isMoving || !this.#positions) return
    this.#isFitting = false
    const { clientWidth, clientHeight } = this.#renderer.domElement
    // Canvas pixels become -1 to 1 with y upwards: x = 600 of 800 gives 0.5. Keeping the depth of
    // the press moves the node in a plane that faces the camera.
    const place = new Vector3((2 * x) / clientWidth - 1, 1 - (2 * y) / clientHeight, press.depth).unproject(
      this.#camera,
    )
    this.#options.map.hold(press.node, place.toArray())
    this.#moved()
  }

  /**
   * Ends a drag by letting go of the node, or reports a click if the pointer hardly moved. The
   * controls come back on in either case.
   */
  #release() {
    const press = this.#press
    this.#press = null
    this.#controls.enabled = true
    if (!press || !this.#scene) return
    if (press.isMoving) this.#options.map.hold(press.node, null)
    else this.#options.pressed(this.#scene.graph.nodes.id[press.node]!)
  }

  /** The nearest node at a point of the canvas. */
  #hit(x: number, y: number): { node: number; depth: number } | null {
    const positions = this.#positions
    if (!positions) return null
    const { clientWidth, clientHeight } = this.#renderer.domElement
    const radii = this.#nodes.geometry.getAttribute('radius').array
    // How many pixels one unit covers at distance 1. On a canvas 800 high that is about 858, so a
    // radius of 6 seen from 500 away covers about 10 pixels.
    const pixels = clientHeight / 2 / Math.tan((FIELD_OF_VIEW / 360) * Math.PI)
    const point = new Vector3()
    let nearest: { node: number; depth: number } | null = null
    for (const [index, node] of this.#drawnNodes.entries()) {
      point.fromArray(positions, node * 3)
      // Measured before `project`, which overwrites the point with its place on the screen.
      const distance = point.distanceTo(this.#camera.position)
      point.project(this.#camera)
      const beside = Math.hypot(((point.x + 1) / 2) * clientWidth - x, ((1 - point.y) / 2) * clientHeight - y)
      // A depth outside -1 to 1 is behind the camera or beyond its range. The 2 extra pixels make
      // tiny nodes easier to hit.
      const isHit = Math.abs(point.z) < 1 && beside < (radii[index]! * pixels) / distance + 2
      if (isHit && (!nearest || point.z < nearest.depth)) nearest = { node, depth: point.z }
    }
    return nearest
  }
}

/** Those that are shown. What stands out comes last. */
function listNodes({ visible, focus }: Scene) {
  const list = new Uint32Array(visible.length)
  let count = 0
  // One pass for the nodes out of focus, then one for those in it: with three visible nodes and a
  // focus of 1, 0, 1 the list is 1, 0, 2. Without a focus the single `undefined` matches every
  // node.
  for (const wanted of focus ? [0, 1] : [undefined]) {
    for (let node = 0; node < visible.length; node++) {
      if (visible[node] && focus?.[node] === wanted) list[count++] = node
    }
  }
  return list.slice(0, count)
}

/** The coordinates of each of the nodes, one after the other. */
function copyPlaces(
  positions: Float32Array,
  nodes: Uint32Array,
  places: ArrayLike<number> & { [place: number]: number },
) {
  for (let index = 0; index < nodes.length; index++) {
    const node = nodes[index]!
    places[index * 3] = positions[node * 3]!
    places[index * 3 + 1] = positions[node * 3 + 1]!
    places[index * 3 + 2] = positions[node * 3 + 2]!
  }
}

/** Colours as the graphics card takes them. */
class Colors {
  readonly values: Float32Array
  #place = 0

  constructor(count: number) {
    this.values = new Float32Array(count * 4)
  }

  /**
   * Appends at the next free place, so colours have to be added in drawing order.
   */
  add([red, green, blue]: Rgb, alpha: number) {
    this.values[this.#place++] = red / 255
    this.values[this.#place++] = green / 255
    this.values[this.#place++] = blue / 255
    this.values[this.#place++] = alpha
  }
}
