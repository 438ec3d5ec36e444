import { type BrowserWindow, screen } from 'electron'

const POLL_MS = 50
/** There a program cannot ask where the pointer is, so a page that let the mouse go could never take it back. */
const IS_WAYLAND = process.platform === 'linux' && process.env.XDG_SESSION_TYPE === 'wayland'

/**
 * Lets clicks fall through a window while its page still hears of pointer moves. Linux does not forward those, so there the
 * pointer is read at short intervals, as long as the window is on screen.
 */
export class PointerForwarding {
  readonly #window: BrowserWindow
  #clickThrough = false
  #isOutOfReach = false
  #timer: NodeJS.Timeout | undefined
  #last = { x: 0, y: 0 }

  constructor(window: BrowserWindow) {
    this.#window = window
    if (process.platform !== 'linux') return
    window.on('show', () => this.#pollWhileNeeded())
    window.on('hide', () => this.#pollWhileNeeded())
    window.on('closed', () => clearInterval(this.#timer))
  }

  setClickThrough(on: boolean) {
    if (IS_WAYLAND) return
    this.#clickThrough = on
    this.#apply()
    if (process.platform === 'linux') this.#pollWhileNeeded()
  }

  setOutOfReach(on: boolean) {
    if (IS_WAYLAND) return
    this.#isOutOfReach = on
    this.#apply()
  }

  #apply() {
    this.#window.setIgnoreMouseEvents(this.#clickThrough || this.#isOutOfReach, { forward: true })
  }

  #pollWhileNeeded() {
    clearInterval(this.#timer)
    if (this.#clickThrough && this.#window.isVisible()) this.#timer = setInterval(() => this.#sendMove(), POLL_MS)
  }

  #sendMove() {
    const pointer = screen.getCursorScreenPoint()
    if (pointer.x === this.#last.x && pointer.y === this.#last.y) return
    this.#last = pointer
    const { x, y, width, height } = this.#window.getContentBounds()
    const inWindow = { x: pointer.x - x, y: pointer.y - y }
    if (inWindow.x < 0 || inWindow.y < 0 || inWindow.x >= width || inWindow.y >= height) return
    this.#window.webContents.sendInputEvent({ type: 'mouseMove', ...inWindow })
  }
}
