import type { AppWindow, ScreenHost } from '../../../desktop/desktop-shell.ts'

const FOLLOW_MS = 16
const MAX_DRAG_MS = 60_000

/** Moves a window with the pointer, because the overlay has no title bar to take hold of. */
export class WindowDrag {
  readonly #screen: ScreenHost
  #follow: NodeJS.Timeout | undefined
  #giveUp: NodeJS.Timeout | undefined

  constructor(screen: ScreenHost) {
    this.#screen = screen
  }

  start(window: AppWindow) {
    this.stop()
    if (window.gone) return
    const pointer = this.#screen.pointer()
    const place = window.bounds()
    let last = pointer

    this.#follow = setInterval(() => {
      if (window.gone) return this.stop()
      const now = this.#screen.pointer()
      if (now.x === last.x && now.y === last.y) return
      last = now
      window.moveTo(place.x + now.x - pointer.x, place.y + now.y - pointer.y)
    }, FOLLOW_MS)
    this.#giveUp = setTimeout(() => this.stop(), MAX_DRAG_MS) // the page may never report the release
  }

  stop() {
    clearInterval(this.#follow)
    clearTimeout(this.#giveUp)
  }
}
