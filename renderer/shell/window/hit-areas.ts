/** Where the page draws something. The components of the kit mark their surfaces, each by its whole rectangle. */
import type { ContentBounds } from '../../../window-bridge/overlay.ts'
import { isFramed } from '../../framed.ts'

const HIT_AREA = '[data-tarvio-hitbox]'
const EDITABLE = 'input, textarea, select, [contenteditable]'
/** What is used by a press, or marked as not moving the window. */
const STILL = `button, a, ${EDITABLE}, [data-no-drag]`

export class HitAreas {
  /** From the last measuring, because the pointer moves too often to search the page each time. */
  #areas: Element[] = []

  isInteractivePoint(x: number, y: number): boolean {
    return (
      document.elementsFromPoint(x, y).some(isInteractiveElement) ||
      this.#areas.some((area) => isPointInRect(area.getBoundingClientRect(), x, y))
    )
  }

  /** Null while nothing is drawn. What lies over the whole window, such as the ground behind a dialog, does not count. */
  measureContentBounds(): ContentBounds | null {
    this.#areas = [...document.querySelectorAll(HIT_AREA)]
    const rects = this.#areas
      .map((area) => area.getBoundingClientRect())
      .filter(({ width, height }) => (width > 0 || height > 0) && width < innerWidth)
    if (!rects.length) return null
    const left = Math.min(...rects.map((rect) => rect.left))
    const top = Math.min(...rects.map((rect) => rect.top))
    const right = Math.max(...rects.map((rect) => rect.right))
    const bottom = Math.max(...rects.map((rect) => rect.bottom))
    return {
      x: Math.round(left),
      y: Math.round(top),
      width: Math.round(right - left),
      height: Math.round(bottom - top),
    }
  }
}

function isInteractiveElement(element: Element): boolean {
  return element.closest(HIT_AREA) !== null
}

function isPointInRect(rect: DOMRect, x: number, y: number): boolean {
  return x >= rect.left && x <= rect.right && y >= rect.top && y <= rect.bottom
}

/** A field keeps the page's focus while the user works in another program, and does not count then. */
export function hasFocusedEditableElement(): boolean {
  return document.hasFocus() && (document.activeElement?.matches(EDITABLE) ?? false)
}

/** A press moves a window without a frame where it hits a surface and nothing on it that has a use for the press. */
export function movesWindow(press: Event): boolean {
  if (isFramed()) return false
  const pressed = press.composedPath().filter((target) => target instanceof Element)
  return pressed.some((element) => element.matches(HIT_AREA)) && !pressed.some((element) => element.matches(STILL))
}
