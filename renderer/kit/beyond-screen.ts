import { isFramed } from '../framed.ts'

/** How much of the window nobody sees at its edges: a floating one stands wherever the user has moved the chat in it. */
export function beyondScreen() {
  if (isFramed()) return { left: 0, top: 0, right: 0 }
  const { availLeft, availTop, availWidth } = screen as Screen & { availLeft: number; availTop: number }
  return {
    left: Math.max(0, availLeft - screenX),
    top: Math.max(0, availTop - screenY),
    right: Math.max(0, screenX + outerWidth - availLeft - availWidth),
  }
}

/** The same for what opens in the window, which comes down for it as far as it fits on the screen. */
export function beyondReach() {
  const aboveScreen = getComputedStyle(document.documentElement).getPropertyValue('--above-screen')
  return { ...beyondScreen(), top: Number.parseFloat(aboveScreen) }
}
