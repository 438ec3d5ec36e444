/** Where the room lies on the screen, and how large it is there. */
import type { Point } from './office.ts'

export type Size = { width: number; height: number }
export type View = Point & { scale: number }

const MARGIN = 16
/** The page that shows the scene has its buttons there. */
const TOP = 48
const STEP = 1.25
const MAX_ZOOM = 8

export class Camera {
  #zoom = 1
  #pan: Point = { x: 0, y: 0 }
  /** Covered by a side bar. */
  leftInset = 0

  view(screen: Size, room: Size): View {
    const free = { width: screen.width - this.leftInset - 2 * MARGIN, height: screen.height - TOP - MARGIN }
    const fit = Math.max(0.05, Math.min(free.width / room.width, free.height / room.height))
    const scale = (fit > 1 ? Math.floor(fit * 2) / 2 : fit) * this.#zoom // pixels of nearly the same size
    return {
      scale,
      x: Math.round(this.leftInset + MARGIN + (free.width - room.width * scale) / 2 + this.#pan.x),
      y: Math.round(TOP + (free.height - room.height * scale) / 2 + this.#pan.y),
    }
  }

  zoomBy(direction: 'in' | 'out' | 'reset') {
    if (direction === 'reset') this.#pan = { x: 0, y: 0 }
    const next = direction === 'reset' ? 1 : this.#zoom * (direction === 'in' ? STEP : 1 / STEP)
    const zoom = Math.min(MAX_ZOOM, Math.max(1 / MAX_ZOOM, next))
    this.#pan = { x: (this.#pan.x * zoom) / this.#zoom, y: (this.#pan.y * zoom) / this.#zoom }
    this.#zoom = zoom
  }

  panBy(x: number, y: number) {
    this.#pan = { x: this.#pan.x + x, y: this.#pan.y + y }
  }
}
