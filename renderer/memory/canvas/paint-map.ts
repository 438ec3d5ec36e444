/** Draws the map in two dimensions. What lies outside the view costs nothing but a look at where it is. */
import { colorForCommunity, colorWithAlpha, DIMMED_ALPHA, type Rgb } from '../graph/colors.ts'
import { GHOST, SCOPE_COLOR } from '../graph/scopes.ts'
import { type LinkLook, type LinkStrength, readLinks, strengthOf } from './link-look.ts'
import { paintFromAfar } from './paint-from-afar.ts'
import type { Scene } from './scene.ts'

/** The part of the map that is seen: a point's place on the canvas is `x * k + view.x`, in pixels of the page. */
export type View = { x: number; y: number; k: number; width: number; height: number; pixelRatio: number }

export const LINK_WIDTH: LinkStrength = { least: 0.3, perWeight: 0.25, most: 1.2 }
export const LINK_LOOK: LinkLook = {
  plain: { least: 0.1, perWeight: 0.1, most: 0.35 },
  plainUnresolved: 0.08,
  inside: { least: 0.22, perWeight: 0.12, most: 0.45 },
  between: { least: 0.1, perWeight: 0.12, most: 0.45 },
  unresolved: 0.1,
}
/** The colours of nodes, links and labels are made for a dark ground. */
export const MAP_GROUND = '#1a1a18'
export const SLATE: Rgb = [148, 163, 184]
/** Of more nodes nobody can see more than dots. */
const MOST_SHAPES = 2_500
const MAX_LABEL_LENGTH = 60
const DASHES = [4, 3]

export function paintMap(canvas: CanvasRenderingContext2D, scene: Scene, positions: Float32Array, view: View) {
  canvas.setTransform(1, 0, 0, 1, 0, 0)
  canvas.clearRect(0, 0, canvas.canvas.width, canvas.canvas.height)
  const seen = findSeen(scene, positions, view)
  if (seen.length > MOST_SHAPES) paintFromAfar(canvas, scene, positions, view)
  else {
    canvas.setTransform(view.pixelRatio, 0, 0, view.pixelRatio, 0, 0)
    paintLinks(canvas, scene, positions, view)
    paintMemories(canvas, scene, positions, view, seen)
    for (const node of seen)
      if (scene.graph.nodes.scope[node] === GHOST) paintGhost(canvas, scene, positions, view, node)
  }
  paintLabels(canvas, scene, positions, view, seen)
}

/** Pixels of the page. */
export function radiusOf({ radii }: Scene, node: number, k: number): number {
  return Math.max(radii[node]! * k, leastRadius(k))
}

/** From afar even the smallest nodes still show. */
export const leastRadius = (k: number) => Math.min(1.6, Math.max(0.6, 4 * k))

const isDimmed = ({ focus }: Scene, node: number) => focus !== null && !focus[node]

function findSeen({ visible }: Scene, positions: Float32Array, { x, y, k, width, height }: View): number[] {
  const margin = 14 * k
  const seen: number[] = []
  for (let node = 0; node < visible.length; node++) {
    if (!visible[node]) continue
    const left = positions[node * 2]! * k + x
    const top = positions[node * 2 + 1]! * k + y
    if (left > -margin && left < width + margin && top > -margin && top < height + margin) seen.push(node)
  }
  return seen
}

/** Colour by colour: changing the colour is what takes long. */
function paintLinks(canvas: CanvasRenderingContext2D, scene: Scene, positions: Float32Array, view: View) {
  const { visible, graph } = scene
  const { source, target, resolved, weight } = graph.links
  const { x, y, k, width, height } = view
  const { communityOf, alphaOf } = readLinks(scene, LINK_LOOK)
  const paths = new Map<string, { width: number; isResolved: boolean; color: string; path: Path2D }>()
  for (let link = 0; link < source.length; link++) {
    const from = source[link]!
    const to = target[link]!
    if (!visible[from] || !visible[to]) continue
    const fromX = positions[from * 2]! * k + x
    const fromY = positions[from * 2 + 1]! * k + y
    const toX = positions[to * 2]! * k + x
    const toY = positions[to * 2 + 1]! * k + y
    if (Math.max(fromX, toX) < 0 || Math.min(fromX, toX) > width) continue
    if (Math.max(fromY, toY) < 0 || Math.min(fromY, toY) > height) continue

    const community = communityOf(link)
    const alpha = alphaOf(link, community).toFixed(2)
    const lineWidth = strengthOf(LINK_WIDTH, weight[link]!).toFixed(1)
    const key = `${community} ${alpha} ${lineWidth} ${resolved[link]}`
    let line = paths.get(key)
    if (!line) {
      const color = community
        ? colorWithAlpha(colorForCommunity(community), Number(alpha))
        : `rgba(${SLATE.join(', ')}, ${alpha})`
      line = { width: Number(lineWidth), isResolved: resolved[link] === 1, color, path: new Path2D() }
      paths.set(key, line)
    }
    line.path.moveTo(fromX, fromY)
    line.path.lineTo(toX, toY)
  }
  for (const { width, isResolved, color, path } of paths.values()) {
    canvas.lineWidth = width
    canvas.strokeStyle = color
    canvas.setLineDash(isResolved ? [] : DASHES)
    canvas.stroke(path)
  }
  canvas.setLineDash([])
}

function paintMemories(
  canvas: CanvasRenderingContext2D,
  scene: Scene,
  positions: Float32Array,
  { x, y, k }: View,
  seen: number[],
) {
  const { graph, colors } = scene
  const paths = new Map<string, Path2D>()
  for (const node of seen) {
    if (graph.nodes.scope[node] === GHOST) continue
    const plain = colors.palette[colors.of[node]!]!
    const color = isDimmed(scene, node) ? colorWithAlpha(plain, DIMMED_ALPHA) : plain
    const path = paths.get(color) ?? new Path2D()
    paths.set(color, path)
    const radius = radiusOf(scene, node, k)
    const left = positions[node * 2]! * k + x
    const top = positions[node * 2 + 1]! * k + y
    path.moveTo(left + radius, top)
    path.arc(left, top, radius, 0, 2 * Math.PI)
  }
  for (const [color, path] of paths) {
    canvas.fillStyle = color
    canvas.fill(path)
  }
}

/** A dashed ring with a small plus: a page that could be made. */
function paintGhost(
  canvas: CanvasRenderingContext2D,
  scene: Scene,
  positions: Float32Array,
  { x, y, k }: View,
  node: number,
) {
  const radius = radiusOf(scene, node, k) / k
  const alpha = isDimmed(scene, node) ? DIMMED_ALPHA : 1
  canvas.save()
  canvas.translate(positions[node * 2]! * k + x, positions[node * 2 + 1]! * k + y)
  canvas.scale(k, k)
  const grey = colorWithAlpha(SCOPE_COLOR.ghost, alpha)
  canvas.strokeStyle = grey
  canvas.lineWidth = 1.25
  canvas.setLineDash(DASHES)
  canvas.beginPath()
  canvas.arc(0, 0, radius, 0, 2 * Math.PI)
  canvas.stroke()

  const badge = Math.max(2.4, 0.45 * radius)
  const arm = 0.55 * badge
  canvas.translate(0.75 * radius, -0.75 * radius)
  canvas.setLineDash([])
  canvas.fillStyle = grey
  canvas.beginPath()
  canvas.arc(0, 0, badge, 0, 2 * Math.PI)
  canvas.fill()
  canvas.strokeStyle = `rgba(255, 255, 255, ${alpha})`
  canvas.lineWidth = 0.9
  canvas.beginPath()
  canvas.moveTo(-arm, 0)
  canvas.lineTo(arm, 0)
  canvas.moveTo(0, -arm)
  canvas.lineTo(0, arm)
  canvas.stroke()
  canvas.restore()
}

/** More of them as one comes nearer. */
function paintLabels(
  canvas: CanvasRenderingContext2D,
  scene: Scene,
  positions: Float32Array,
  { x, y, k, pixelRatio }: View,
  seen: number[],
) {
  const { title, degree } = scene.graph.nodes
  const leastDegree = k > 2 ? 0 : k > 1.5 ? 5 : k > 1 ? 10 : Infinity
  const size = Math.min(9, Math.max(6, 7 / Math.sqrt(k)))
  canvas.save()
  canvas.setTransform(pixelRatio, 0, 0, pixelRatio, 0, 0)
  canvas.font = `${size * k}px ${getComputedStyle(canvas.canvas).fontFamily}`
  canvas.textAlign = 'center'
  canvas.textBaseline = 'top'
  canvas.shadowColor = 'rgba(0, 0, 0, 0.7)'
  canvas.shadowBlur = 3 * pixelRatio
  for (const node of seen) {
    if (degree[node]! < leastDegree && !scene.focus?.[node]) continue
    const text = title[node]!
    const isLong = text.length > MAX_LABEL_LENGTH
    canvas.fillStyle = `rgba(229, 231, 235, ${isDimmed(scene, node) ? 0.4 : 0.85})`
    canvas.fillText(
      isLong ? `${text.slice(0, MAX_LABEL_LENGTH)}…` : text,
      positions[node * 2]! * k + x,
      positions[node * 2 + 1]! * k + y + radiusOf(scene, node, k) + 2 * k,
    )
  }
  canvas.restore()
}
