/** Where the overlay stands on the screen, and how far it moves to keep what it shows inside the work area. */
import { isDeepStrictEqual } from 'node:util'
import type { Display, Point, Rect, ScreenHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import { nearestDisplay } from '../nearest-display.ts'

/** Most of it is see-through. */
const FLOATING_OVERLAY = { width: 1200, height: 880 }
/** With a frame around it, it is no larger than a chat needs. */
const FRAMED_OVERLAY = { width: 560, height: 760 }
const OVERLAY_BOTTOM_MARGIN = 24
const CONTENT_LEFT_MARGIN = 28

/** At the bottom centre of the display under the pointer. */
export function placeOverlay(screen: ScreenHost, floats: boolean): Rect {
  const { workArea } = nearestDisplay(screen.displays(), screen.pointer())
  const { width, height } = floats ? FLOATING_OVERLAY : FRAMED_OVERLAY
  return {
    x: workArea.x + Math.round((workArea.width - width) / 2),
    y: workArea.y + workArea.height - height - OVERLAY_BOTTOM_MARGIN,
    width,
    height,
  }
}

/** Where the user has put an overlay with a frame, and how large it was. It outlasts the app. */
export class KeptPlace {
  readonly #locateFile: () => string
  readonly #log: (message: string) => void
  #kept: Rect | null = null

  constructor(locateFile: () => string, log: (message: string) => void) {
    this.#locateFile = locateFile
    this.#log = log
  }

  keep({ x, y, width, height }: Rect) {
    const place = { x, y, width, height }
    if (isDeepStrictEqual(place, this.#kept)) return
    this.#kept = place
    try {
      writeFileAtomically(this.#locateFile(), JSON.stringify(place))
    } catch (error) {
      this.#log(`[window] its place is not kept: ${errorMessage(error)}`)
    }
  }

  /** null when there is none, or when it does not fit these displays. */
  find(displays: Display[]): Rect | null {
    const file = readJsonFile(this.#locateFile())
    if (!file.ok || !isRect(file.value)) return null
    const place = file.value
    return displays.some(({ workArea }) => fits(place, workArea)) ? place : null
  }
}

function isRect(value: unknown): value is Rect {
  const { x, y, width, height } = (value ?? {}) as Rect
  return [x, y, width, height].every(Number.isFinite)
}

function fits(place: Rect, area: Rect): boolean {
  return isInReach(place, area) && place.width <= area.width && place.height <= area.height
}

/** Some users push a window partly out at the side; the middle of its upper edge, where one drags it, must be in reach. */
export function isInReach({ x, y, width }: Rect, area: Rect): boolean {
  const middle = x + width / 2
  return middle >= area.x && middle < right(area) && y >= area.y && y < bottom(area)
}

/** The shift that brings `content` into the work area of its display; all in screen coordinates. */
export function shiftIntoWorkArea(content: Rect, displays: Display[]): Point {
  const centre = { x: content.x + content.width / 2, y: content.y + content.height / 2 }
  const { workArea } = nearestDisplay(displays, centre)

  const missingLeft = workArea.x + CONTENT_LEFT_MARGIN - content.x
  const overRight = right(content) - right(workArea)
  const x = overRight > 0 ? -overRight : Math.max(0, missingLeft)

  // Content taller than the work area moves only as far as the room on its other side allows.
  const overTop = workArea.y - content.y
  const overBottom = bottom(content) - bottom(workArea)
  if (overTop > 0) return { x, y: Math.min(overTop, Math.max(0, -overBottom)) }
  if (overBottom > 0) return { x, y: -Math.min(overBottom, -overTop) }
  return { x, y: 0 }
}

const right = (rect: Rect) => rect.x + rect.width
const bottom = (rect: Rect) => rect.y + rect.height
