/**
 * Draws many thousand nodes and links pixel by pixel. Each is hardly larger than that, and a canvas would take several times as
 * long for so many shapes.
 */
import { COMMUNITY_COLORS, DIMMED_ALPHA, type Rgb, rgbOf } from '../graph/colors.ts'
import { readLinks, strengthOf } from './link-look.ts'
import { LINK_LOOK, LINK_WIDTH, leastRadius, MAP_GROUND, pictureSize, SLATE, type View } from './map-look.ts'
import type { PaintedScene } from './scene.ts'

/** From far away the links of a large map would cover its nodes like fog. */
const FULL_LINKS_PER_ZOOM = 4
/** Pixels. A longer one leads out of what is looked at, and tells less. */
const FULL_LINK_LENGTH = 60

/** `pixels` are those of an image that is as large as the view. */
export function paintFromAfar(pixels: Uint8ClampedArray, scene: PaintedScene, positions: Float32Array, view: View) {
  new Uint32Array(pixels.buffer).fill(new Uint32Array(Uint8Array.of(...rgbOf(MAP_GROUND), 255).buffer)[0]!)
  const picture = { pixels, ...pictureSize(view) }
  const places = placesOnCanvas(positions, view)
  drawLinks(picture, scene, places, Math.min(1, view.k * FULL_LINKS_PER_ZOOM))
  drawNodes(picture, scene, places, view)
}

type Picture = { pixels: Uint8ClampedArray; width: number; height: number }

function placesOnCanvas(positions: Float32Array, { x, y, k, pixelRatio }: View): Float32Array {
  const places = new Float32Array(positions.length)
  for (let place = 0; place < positions.length; place += 2) {
    places[place] = (positions[place]! * k + x) * pixelRatio
    places[place + 1] = (positions[place + 1]! * k + y) * pixelRatio
  }
  return places
}

/** Each is as wide as a pixel. */
function drawLinks({ pixels, width, height }: Picture, scene: PaintedScene, places: Float32Array, faintness: number) {
  const { graph, visible } = scene
  const { source, target, weight } = graph.links
  const { communityOf, alphaOf } = readLinks(scene, LINK_LOOK)
  const communities = COMMUNITY_COLORS.map(rgbOf)
  for (let link = 0; link < source.length; link++) {
    const from = source[link]!
    const to = target[link]!
    if (!visible[from] || !visible[to]) continue
    let x = places[from * 2]!
    let y = places[from * 2 + 1]!
    const toX = places[to * 2]!
    const toY = places[to * 2 + 1]!
    if ((x < 0 && toX < 0) || (y < 0 && toY < 0) || (x > width && toX > width) || (y > height && toY > height)) continue
    const steps = Math.ceil(Math.max(Math.abs(toX - x), Math.abs(toY - y), 1))
    const stepX = (toX - x) / steps
    const stepY = (toY - y) / steps
    const community = communityOf(link)
    const color = community ? communities[community % communities.length]! : SLATE
    const alpha =
      alphaOf(link, community) *
      strengthOf(LINK_WIDTH, weight[link]!) *
      faintness *
      Math.min(1, FULL_LINK_LENGTH / steps)
    for (let step = 0; step < steps; step++, x += stepX, y += stepY) {
      if (x >= 0 && y >= 0 && x < width && y < height) {
        blend(pixels, ((y | 0) * width + (x | 0)) * 4, color, alpha)
      }
    }
  }
}

function drawNodes(picture: Picture, scene: PaintedScene, places: Float32Array, { k, pixelRatio }: View) {
  const { pixels, width, height } = picture
  const { visible, focus, radii, colors } = scene
  const palette = colors.palette.map(rgbOf)
  const least = leastRadius(k)
  for (let node = 0; node < visible.length; node++) {
    if (!visible[node]) continue
    const x = places[node * 2]!
    const y = places[node * 2 + 1]!
    const color = palette[colors.of[node]!]!
    const alpha = focus && !focus[node] ? DIMMED_ALPHA : 1
    // Half a pixel farther, its edge is soft.
    const reach = Math.max(radii[node]! * k, least) * pixelRatio + 0.5
    const bottom = Math.min(height - 1, Math.floor(y + reach))
    const right = Math.min(width - 1, Math.floor(x + reach))
    for (let row = Math.max(0, Math.floor(y - reach)); row <= bottom; row++) {
      for (let column = Math.max(0, Math.floor(x - reach)); column <= right; column++) {
        const across = column + 0.5 - x
        const down = row + 0.5 - y
        const covered = reach - Math.sqrt(across * across + down * down)
        if (covered > 0) blend(pixels, (row * width + column) * 4, color, alpha * Math.min(1, covered))
      }
    }
  }
}

function blend(pixels: Uint8ClampedArray, place: number, [red, green, blue]: Rgb, alpha: number) {
  pixels[place] = pixels[place]! + (red - pixels[place]!) * alpha
  pixels[place + 1] = pixels[place + 1]! + (green - pixels[place + 1]!) * alpha
  pixels[place + 2] = pixels[place + 2]! + (blue - pixels[place + 2]!) * alpha
}
