/**
 * Most of the overlay window is transparent. From where the pointer is, this decides whether the window takes the mouse
 * or lets clicks fall through to the programs below. The page hears of pointer moves either way.
 */
import type { OverlayBridge } from '../../../window-bridge/overlay-bridge.ts'

type Surroundings = {
  tarvio: Pick<OverlayBridge, 'setIgnoreMouseEvents'>
  /** Something visible is there. */
  isInteractivePoint: (x: number, y: number) => boolean
  hasFocusedEditableElement: () => boolean
  /** The window is being moved, or a part of the screen chosen for a picture: the mouse stays with the window. */
  isMouseHeld: () => boolean
}

export class ClickThrough {
  readonly #surroundings: Surroundings
  #ignored: boolean | null = null
  #pointer: { x: number; y: number } | null = null

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
  }

  pointerMoved(x: number, y: number) {
    this.#pointer = { x, y }
    this.#change(this.#shouldIgnore())
  }

  pointerLeft() {
    const { isMouseHeld, hasFocusedEditableElement } = this.#surroundings
    if (!isMouseHeld() && !hasFocusedEditableElement()) this.#change(true)
  }

  takeMouse() {
    this.#change(false)
  }

  /** Also when the window has been told the same before, because the main process may have changed its mind meanwhile. */
  syncMouseInteractivity(forceInteractive = false) {
    this.setMouseIgnored(!forceInteractive && this.#shouldIgnore())
  }

  setMouseIgnored(ignore: boolean) {
    this.#ignored = ignore
    if (ignore) this.#surroundings.tarvio.setIgnoreMouseEvents(true, { forward: true })
    else this.#surroundings.tarvio.setIgnoreMouseEvents(false)
  }

  #change(ignore: boolean) {
    if (ignore !== this.#ignored) this.setMouseIgnored(ignore)
  }

  #shouldIgnore(): boolean {
    const { isMouseHeld, hasFocusedEditableElement, isInteractivePoint } = this.#surroundings
    if (!this.#pointer || isMouseHeld() || hasFocusedEditableElement()) return false
    return !isInteractivePoint(this.#pointer.x, this.#pointer.y)
  }
}
