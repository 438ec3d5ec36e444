/** Where the displays lie, and which one a place belongs to. */
import type { DisplayGeometry, Rectangle } from './desktop.ts'

/**
 * Serves as the whole place when a system gives neither bounds nor work area, and lends its width
 * or height to a place that lacks that key.
 */
const DEFAULT_DISPLAY: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 }
/** For a system that doesn't tell. */
export const UNKNOWN_DISPLAY: DisplayGeometry = { id: null, originX: 0, originY: 0, width: 1920, height: 1080 }

type SystemDisplay = {
  id?: string | number | null
  bounds?: Partial<Rectangle>
  workArea?: Partial<Rectangle>
  size?: { width?: number; height?: number }
  isTurned?: boolean
}

export function displayGeometry({ id, bounds, workArea, size, isTurned }: SystemDisplay): DisplayGeometry {
  // The first rectangle that exists is taken whole: a work area never fills in for a coordinate
  // that the bounds lack, which becomes 0 below.
  const place = bounds ?? workArea ?? DEFAULT_DISPLAY
  // Later spreads win, so `size` overrules the rectangle. Bounds of 1280x800 at x 1440 with a size
  // of 2560x1600 give 2560x1600, still at 1440.
  const { width, height } = { ...DEFAULT_DISPLAY, ...place, ...size }
  return {
    id: id === undefined || id === null ? null : String(id),
    originX: Math.round(place.x ?? 0),
    originY: Math.round(place.y ?? 0),
    width: Math.max(1, Math.round(width)),
    height: Math.max(1, Math.round(height)),
    ...(isTurned && { isTurned }),
  }
}

/** The display that shows most of it, else the nearest one. */
export function findDisplayOf(place: Rectangle, displays: DisplayGeometry[]): DisplayGeometry | undefined {
  // Shared area per display, in the order of `displays`, so that an index here leads back to the
  // display. A tie goes to the earlier one.
  const shown = displays.map(
    (display) =>
      overlap(place.x, place.width, display.originX, display.width) *
      overlap(place.y, place.height, display.originY, display.height),
  )
  const most = Math.max(...shown)
  if (most > 0) return displays[shown.indexOf(most)]
  return findDisplayNear({ x: place.x + place.width / 2, y: place.y + place.height / 2 }, displays)
}

/**
 * With no displays the minimum is Infinity, its index -1 and the result undefined, so callers need
 * a fallback.
 */
export function findDisplayNear({ x, y }: { x: number; y: number }, displays: DisplayGeometry[]) {
  const distances = displays.map((display) =>
    Math.hypot(
      distance(Math.round(x), display.originX, display.width),
      distance(Math.round(y), display.originY, display.height),
    ),
  )
  return displays[distances.indexOf(Math.min(...distances))]
}

function overlap(start: number, length: number, otherStart: number, otherLength: number): number {
  return Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart))
}

function distance(point: number, start: number, length: number): number {
  // The last point inside is start + length - 1. Point 1920 is thus 1 away from a display covering
  // 0 to 1919, and 0 from one starting at 1920.
  return Math.max(start - point, 0, point - (start + length - 1))
}
