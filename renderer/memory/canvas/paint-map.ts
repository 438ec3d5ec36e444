/** Draws the map in two dimensions. What lies outside the view costs nothing but a look at where it is. */
import { cutText } from '../../cut-text.ts'
import { colorForCommunity, colorWithAlpha, DIMMED_ALPHA } from '../graph/colors.ts'
import { GHOST, SCOPE_COLOR } from '../graph/scopes.ts'
import type { DistantMap } from './distant-map.ts'
import { readLinks, strengthOf } from './link-look.ts'
import { LINK_LOOK, LINK_WIDTH, leastRadius, SLATE, type View } from './map-look.ts'
import type { Scene } from './scene.ts'

/** Of more nodes nobody can see more than dots. */
const MAX_SHAPES = 2_500
/** Smaller or more labels nobody can read. */
const MIN_FONT_SIZE = 10
const MAX_LABELS = 300
const MAX_LABEL_LENGTH = 60
/** Links that neither begin nor end in the picture are hardly more than a hint. */
const PASSING_LINK = 0.2
/**
 * Four units drawn, three left out. For links these are pixels of the page; for ghosts they grow
 * with the zoom, since the canvas is scaled there.
 */
const DASHES = [4, 3]

/** False when there is no picture yet. */
export function paintMap(
  canvas: CanvasRenderingContext2D,
  distantMap: DistantMap,
  scene: Scene,
  positions: Float32Array,
  view: View,
): boolean {
  // Sets the transform instead of adding to it, so nothing is carried over from the last frame.
  // From here on all is measured in pixels of the page.
  canvas.setTransform(view.pixelRatio, 0, 0, view.pixelRatio, 0, 0)
  canvas.clearRect(0, 0, view.width, view.height)
  const seen = findSeen(scene, positions, view)
  if (seen.length > MAX_SHAPES) {
    // The canvas is already cleared at this point, and no labels are written without a picture
    // beneath them.
    if (!distantMap.paint(canvas, scene, positions, view)) return false
  } else {
    paintLinks(canvas, scene, positions, view)
    paintMemories(canvas, scene, positions, view, seen)
    for (const node of seen)
      if (scene.graph.nodes.scope[node] === GHOST) paintGhost(canvas, scene, positions, view, node)
  }
  paintLabels(canvas, scene, positions, view, seen)
  return true
}

/** Pixels of the page. */
export function radiusOf({ radii }: Scene, node: number, k: number): number {
  // At k = 0.1 a radius of 1.5 would shrink to 0.15 and is held at 0.6, while one of 14 keeps its
  // 1.4.
  return Math.max(radii[node]! * k, leastRadius(k))
}

const isDimmed = ({ focus }: Scene, node: number) => focus !== null && !focus[node]

function findSeen({ visible }: Scene, positions: Float32Array, { x, y, k, width, height }: View): number[] {
  // 14 is the largest radius that `useScene` gives, so a node whose centre is just outside still
  // shows its edge.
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
    // Compares only the box around the link. One that passes a corner diagonally may get through
    // and is then drawn outside the picture, which does no harm.
    if (Math.max(fromX, toX) < 0 || Math.min(fromX, toX) > width) continue
    if (Math.max(fromY, toY) < 0 || Math.min(fromY, toY) > height) continue

    const community = communityOf(link)
    const isInside = (left: number, top: number) => left > 0 && left < width && top > 0 && top < height
    const onlyPasses = !isInside(fromX, fromY) && !isInside(toX, toY)
    // Rounding keeps the number of different paths small. A link of weight 1 within a coloured
    // community has 0.22 + 0.12 = 0.34; if it only passes, 0.068 becomes 0.07.
    const alpha = (alphaOf(link, community) * (onlyPasses ? PASSING_LINK : 1)).toFixed(2)
    const lineWidth = strengthOf(LINK_WIDTH, weight[link]!).toFixed(1)
    // Holds all that can differ between two strokes. `resolved` belongs to it because the dashes
    // are set for a whole path.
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
  // Otherwise the rims of the memories, which are stroked next, would be dashed too.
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
  const dimmed = new Set<string>()
  for (const node of seen) {
    if (graph.nodes.scope[node] === GHOST) continue
    const plain = colors.palette[colors.of[node]!]!
    const color = isDimmed(scene, node) ? colorWithAlpha(plain, DIMMED_ALPHA) : plain
    if (color !== plain) dimmed.add(color)
    // Dimmed and plain nodes of one colour have different keys here, so each path is filled with a
    // single style.
    const path = paths.get(color) ?? new Path2D()
    paths.set(color, path)
    const radius = radiusOf(scene, node, k)
    const left = positions[node * 2]! * k + x
    const top = positions[node * 2 + 1]! * k + y
    // Starts a new outline at the point where the arc begins; without it a line would join each
    // circle to the one before.
    path.moveTo(left + radius, top)
    path.arc(left, top, radius, 0, 2 * Math.PI)
  }
  // A fine rim, or the darkest colours could not be told from the ground.
  canvas.strokeStyle = 'rgba(255, 255, 255, 0.25)'
  canvas.lineWidth = 0.5
  for (const [color, path] of paths) {
    canvas.fillStyle = color
    canvas.fill(path)
    if (!dimmed.has(color)) canvas.stroke(path)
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
  // Divided by k because the canvas is scaled by k below. This keeps the least radius: at k = 0.1,
  // 0.6 pixels become 6 units and are drawn as 0.6 again.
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
  // Up and to the right, onto the ring: y grows downwards.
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

/** More of them as one comes nearer. The larger a node, the sooner it is named; none is written over another. */
function paintLabels(
  canvas: CanvasRenderingContext2D,
  scene: Scene,
  positions: Float32Array,
  { x, y, k }: View,
  seen: number[],
) {
  const { title, degree } = scene.graph.nodes
  // At a zoom of 1 or less only nodes in focus are named, whatever their degree.
  const leastDegree = k > 2 ? 0 : k > 1.5 ? 5 : k > 1 ? 10 : Infinity
  // `filter` makes a new array, so sorting leaves `seen` in its order. The limit applies before
  // the overlap check, so fewer labels may be written.
  const labelled = seen
    .filter((node) => degree[node]! >= leastDegree || scene.focus?.[node])
    .sort((a, b) => degree[b]! - degree[a]!)
    .slice(0, MAX_LABELS)
  // The size in the map's units falls from 9 to 6 as k grows, so text grows more slowly than nodes
  // at first. At k = 1 the 7 pixels are raised to 10; at k = 4 it is 6 * 4 = 24.
  const size = Math.max(MIN_FONT_SIZE, k * Math.min(9, Math.max(6, 7 / Math.sqrt(k))))
  canvas.save()
  canvas.font = `${size}px ${getComputedStyle(canvas.canvas).fontFamily}`
  canvas.textAlign = 'center'
  canvas.textBaseline = 'top'
  canvas.shadowColor = 'rgba(0, 0, 0, 0.7)'
  canvas.shadowBlur = 3
  const written: { left: number; right: number; top: number }[] = []
  for (const node of labelled) {
    const shortened = cutText(title[node]!, MAX_LABEL_LENGTH)
    const text = shortened === title[node] ? shortened : `${shortened}…`
    const middle = positions[node * 2]! * k + x
    const top = positions[node * 2 + 1]! * k + y + radiusOf(scene, node, k) + 2 * k
    const half = canvas.measureText(text).width / 2
    const label = { left: middle - half, right: middle + half, top }
    // Every label is `size` high and hangs from its top, so two can only touch when their tops are
    // less than `size` apart. The node with more links comes first and keeps its place.
    const isOver = (other: typeof label) =>
      label.left < other.right && label.right > other.left && Math.abs(top - other.top) < size
    if (written.some(isOver)) continue
    written.push(label)
    canvas.fillStyle = `rgba(229, 231, 235, ${isDimmed(scene, node) ? 0.4 : 0.85})`
    canvas.fillText(text, middle, top)
  }
  // Takes the shadow away again, which would otherwise fall on the shapes of the next frame.
  canvas.restore()
}
