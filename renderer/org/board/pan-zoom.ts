/** Where the chart lies in its viewport, and how large it is drawn there. */
export type Size = { width: number; height: number }
export type Point = { x: number; y: number }
export type BoardView = { pan: Point; zoom: number }

export const FIRST_VIEW: BoardView = { pan: { x: 0, y: 0 }, zoom: 1 }

/** Of a chart as the template makes it. */
const USUAL_SIZE: Size = { width: 1700, height: 700 }

const MIN_ZOOM = 0.15
const MAX_ZOOM = 2.5
/** Less, and nobody could read it. */
const MIN_FIRST_ZOOM = 0.45
const FIT_MARGIN = 40
const IN_SIGHT_MARGIN = 48

/** What lies under `point` stays there. A chart that was fitted may be smaller than one can zoom; it grows only when asked to. */
export function zoomAt(view: BoardView, factor: number, point: Point): BoardView {
  const { pan, zoom } = view
  if (factor < 1 && zoom <= MIN_ZOOM) return view
  const next = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom * factor))
  const move = (at: number, from: number) => at - (next / zoom) * (at - from)
  return { zoom: next, pan: { x: move(point.x, pan.x), y: move(point.y, pan.y) } }
}

/** null while one of the two has no size yet. */
export function fitToScreen(viewport: Size, chart: Size): BoardView | null {
  const isReady = viewport.width > FIT_MARGIN && viewport.height > FIT_MARGIN && chart.width > 0 && chart.height > 0
  if (!isReady) return null
  const zoom = Math.min((viewport.width - FIT_MARGIN) / chart.width, (viewport.height - FIT_MARGIN) / chart.height, 1)
  const centre = (room: number, size: number) => (room - size * zoom) / 2
  return { zoom, pan: { x: centre(viewport.width, chart.width), y: centre(viewport.height, chart.height) } }
}

/**
 * How a chart is seen at first: as large as one that the template makes, which fits the viewport. Of what is larger than that,
 * the user sees the beginning.
 */
export function placeAtFirst(viewport: Size, chart: Size): BoardView | null {
  const usual = fitToScreen(viewport, USUAL_SIZE)
  if (!usual || chart.width <= 0 || chart.height <= 0) return null
  const zoom = Math.max(usual.zoom, MIN_FIRST_ZOOM)
  const start = (room: number, size: number) => Math.max(FIT_MARGIN / 2, (room - size * zoom) / 2)
  return { zoom, pan: { x: start(viewport.width, chart.width), y: start(viewport.height, chart.height) } }
}

type Box = Record<'left' | 'right' | 'top' | 'bottom', number>

/** How far something has to move to be seen whole, with a little around it. */
export function wayIntoSight(thing: Box, viewport: Box): Point {
  const way = (start: number, end: number, from: number, to: number) => {
    if (start < from + IN_SIGHT_MARGIN) return from + IN_SIGHT_MARGIN - start
    return Math.min(0, to - IN_SIGHT_MARGIN - end)
  }
  return {
    x: way(thing.left, thing.right, viewport.left, viewport.right),
    y: way(thing.top, thing.bottom, viewport.top, viewport.bottom),
  }
}
