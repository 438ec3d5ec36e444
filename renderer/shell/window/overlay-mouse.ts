/** What the mouse does with the overlay window itself: it reaches the programs below, and it moves the window. */
import type { TarvioBridge } from '../../../window-bridge/tarvio-bridge.ts'
import { ClickThrough } from './click-through.ts'
import { type HitAreas, hasFocusedEditableElement, movesWindow } from './hit-areas.ts'

type Surroundings = {
  tarvio: Pick<TarvioBridge, 'setIgnoreMouseEvents' | 'startDrag' | 'stopDrag'>
  hitAreas: HitAreas
  /** The user selects a part of the screen for a picture. */
  isMouseHeld: () => boolean
  dragChanged: (isDragging: boolean) => void
}

export class OverlayMouse {
  readonly clickThrough: ClickThrough
  readonly #surroundings: Surroundings
  #isDragging = false
  /** Whatever is dragged within a page, its end must be heard there. */
  #isPressed = false

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings
    const { tarvio, hitAreas, isMouseHeld } = surroundings
    this.clickThrough = new ClickThrough({
      tarvio,
      isInteractivePoint: (x, y) => hitAreas.isInteractivePoint(x, y),
      hasFocusedEditableElement,
      isMouseHeld: () => this.#isDragging || this.#isPressed || isMouseHeld(),
    })
  }

  /** Returns the function that ends it. */
  listen(): () => void {
    const { clickThrough } = this
    const listening = new AbortController()
    const { signal } = listening
    const notePress = ({ type }: Event) => {
      this.#isPressed = type === 'pointerdown'
    }
    for (const type of ['pointerdown', 'pointerup', 'pointercancel']) {
      addEventListener(type, notePress, { signal, capture: true })
    }
    addEventListener('blur', notePress, { signal }) // of the window: the end of the press may go to another
    document.addEventListener('mousemove', ({ clientX, clientY }) => clickThrough.pointerMoved(clientX, clientY), {
      signal,
    })
    document.documentElement.addEventListener('mouseleave', () => clickThrough.pointerLeft(), { signal })
    document.addEventListener('focusin', () => hasFocusedEditableElement() && clickThrough.takeMouse(), { signal })
    addEventListener('blur', () => clickThrough.syncMouseInteractivity(), { signal })
    document.addEventListener('mousedown', (press) => movesWindow(press) && this.#startDrag(), { signal })
    document.addEventListener('mouseup', () => this.stopDrag(), { signal })
    return () => listening.abort()
  }

  stopDrag() {
    if (!this.#isDragging) return
    this.#isDragging = false
    this.#surroundings.tarvio.stopDrag()
    this.#surroundings.dragChanged(false)
  }

  /** The main process lets the window follow the pointer until it is told to stop. */
  #startDrag() {
    this.#isDragging = true
    this.clickThrough.takeMouse()
    this.#surroundings.tarvio.startDrag()
    this.#surroundings.dragChanged(true)
  }
}
