/** The colours of the nodes. What each mode goes by is told in the legend. */
import type { ForceGraph } from './force-graph.ts'
import { ALL_SCOPES, GHOST, SCOPE_COLOR } from './scopes.ts'

export type ColorMode = 'community' | 'scope' | 'recency' | 'degree' | 'quality'

/** In the order of the menu. */
export const COLOR_MODE_LABELS: Record<ColorMode, string> = {
  community: 'Community',
  scope: 'Scope',
  recency: 'Recency',
  degree: 'Degree',
  quality: 'Quality',
}
export const COLOR_MODES = Object.keys(COLOR_MODE_LABELS) as ColorMode[]

/** The values that the gradient modes spread over their ramp. */
export type ColorScale = { mode: ColorMode; min: number; max: number }

export type Rgb = readonly [red: number, green: number, blue: number]

/** What does not belong to the search or to the chosen neighbourhood is as faint as this. */
export const DIMMED_ALPHA = 0.2

const VIRIDIS: readonly Rgb[] = [
  [68, 1, 84],
  [72, 35, 116],
  [64, 67, 135],
  [52, 94, 141],
  [41, 120, 142],
  [32, 144, 140],
  [34, 167, 132],
  [68, 190, 112],
  [253, 231, 36],
]
const HEAT: readonly Rgb[] = [
  [220, 38, 38],
  [234, 88, 12],
  [234, 179, 8],
  [132, 204, 22],
  [22, 163, 74],
]
/** So many colours of a ramp are told apart; more would look the same. */
const RAMP_STEPS = 256
const GRADIENT_SAMPLES = 9

/** The golden angle, so that neighbours in number are far apart in hue. */
const HUE_STEP = 137.508
export const COMMUNITY_COLORS = Array.from({ length: 24 }, (_, community) =>
  community === 0 ? SCOPE_COLOR.ghost : `hsl(${((community * HUE_STEP) % 360).toFixed(1)}, 65%, 60%)`,
)

export const rampColor = (stops: readonly Rgb[], t: number): string => {
  const place = Math.min(1, Math.max(0, t)) * (stops.length - 1)
  const before = stops[Math.floor(place)]!
  const after = stops[Math.floor(place) + 1] ?? before
  const [red, green, blue] = before.map((from, channel) => Math.round(from + (after[channel]! - from) * (place % 1)))
  return `rgb(${red}, ${green}, ${blue})`
}
export const viridisColor = (t: number) => rampColor(VIRIDIS, t)
export const heatmapColor = (t: number) => rampColor(HEAT, t)
export const rampOf = (mode: ColorMode) => (mode === 'quality' ? heatmapColor : viridisColor)

/** For the bar of the legend. */
export function gradientCss(ramp: (t: number) => string): string {
  const samples = Array.from({ length: GRADIENT_SAMPLES }, (_, sample) => {
    const t = sample / (GRADIENT_SAMPLES - 1)
    return `${ramp(t)} ${Math.round(t * 100)}%`
  })
  return `linear-gradient(to right, ${samples.join(', ')})`
}

export function colorForCommunity(community: number): string {
  return COMMUNITY_COLORS[community % COMMUNITY_COLORS.length]!
}

/** Over all memories, so that a filter never changes the colours of those that stay. */
export function computeColorScale({ nodes }: ForceGraph, mode: ColorMode): ColorScale {
  let min = Infinity
  let max = -Infinity
  const values = gradientValues(nodes, mode)
  for (let node = 0; values && node < values.length; node++) {
    if (nodes.scope[node] === GHOST) continue
    min = Math.min(min, values[node]!)
    max = Math.max(max, values[node]!)
  }
  return min < max ? { mode, min, max } : { mode, min: 0, max: 1 }
}

function gradientValues(nodes: ForceGraph['nodes'], mode: ColorMode) {
  if (mode === 'recency') return nodes.updatedAt
  if (mode === 'degree') return nodes.degree
  return mode === 'quality' ? nodes.qualityScore : null
}

/** Of each node the place of its colour in `palette`. */
export type NodeColors = { palette: readonly string[]; of: Uint16Array }

export function colorNodes({ nodes }: ForceGraph, { mode, min, max }: ColorScale): NodeColors {
  const of = new Uint16Array(nodes.scope.length)
  if (mode === 'community') {
    for (let node = 0; node < of.length; node++) of[node] = nodes.community[node]! % COMMUNITY_COLORS.length
    return { palette: COMMUNITY_COLORS, of }
  }
  if (mode === 'scope') {
    of.set(nodes.scope)
    return { palette: ALL_SCOPES.map((scope) => SCOPE_COLOR[scope]), of }
  }
  const ramp = rampOf(mode)
  const palette = Array.from({ length: RAMP_STEPS }, (_, step) => ramp(step / (RAMP_STEPS - 1)))
  const values = gradientValues(nodes, mode)!
  for (let node = 0; node < of.length; node++) {
    const t = Math.min(1, Math.max(0, (values[node]! - min) / (max - min)))
    of[node] = nodes.scope[node] === GHOST ? RAMP_STEPS : Math.round(t * (RAMP_STEPS - 1))
  }
  return { palette: [...palette, SCOPE_COLOR.ghost], of }
}

/** `color` is one of those above. */
export function colorWithAlpha(color: string, alpha: number): string {
  if (color.startsWith('#')) return `rgba(${rgbOf(color).join(', ')}, ${alpha})`
  return color.replace('(', 'a(').replace(')', `, ${alpha.toFixed(2)})`)
}

export function rgbOf(color: string): Rgb {
  if (color.startsWith('#')) {
    return [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16)) as unknown as Rgb
  }
  const [first, second, third] = color.match(/[\d.]+/g)!.map(Number) as unknown as Rgb
  if (color.startsWith('rgb')) return [first, second, third]
  const lightness = third / 100
  const chroma = (second / 100) * Math.min(lightness, 1 - lightness)
  const channel = (offset: number) => {
    const place = (offset + first / 30) % 12
    return Math.round(255 * (lightness - chroma * Math.max(-1, Math.min(place - 3, 9 - place, 1))))
  }
  return [channel(0), channel(8), channel(4)]
}
