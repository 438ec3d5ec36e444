/** Moving the keyboard focus in and out of what opens over the page. */
import type { FocusEvent, KeyboardEvent } from 'react'

const CONTROL = ':is(a[href], button:enabled, input:enabled, select:enabled, textarea:enabled):not([tabindex="-1"])'

/** Into what just opened. Someone who moves with the keyboard goes straight to its first control. */
export function takeFocus(opened: HTMLElement | null, withKeyboard: boolean) {
  const first = opened?.querySelector<HTMLElement>(`[role^="menuitem"], ${CONTROL}`)
  ;(withKeyboard && first ? first : opened)?.focus()
}

/** For a field that ends when the user leaves it. Whoever only looks at another program goes on writing there afterwards. */
export function whenLeft<Field extends Element>(end: (event: FocusEvent<Field>) => void) {
  return (event: FocusEvent<Field>) => {
    if (document.activeElement !== event.currentTarget) end(event)
  }
}

/** Marks where the focus goes when the control that had it is gone: to where the user writes, or to a headline. */
export const focusHome = { 'data-focus-home': '' }

export function focusHomeOfPage() {
  document.querySelector<HTMLElement>('[data-focus-home]')?.focus({ preventScroll: true })
}

/**
 * Where the focus goes when the control of a panel that has it is gone, the nearest first: what is around it, and for a row of a
 * list the row that takes its place. So whoever uses the keyboard goes on where they were. Read before, since what is gone has
 * no surroundings.
 */
export function placesAround(control: Element | null): Element[] {
  const places: Element[] = []
  for (let around = control?.parentElement; around; around = around.parentElement) {
    places.push(around)
    const neighbour = around.matches('li, tr') && (around.nextElementSibling ?? around.previousElementSibling)
    if (neighbour) places.push(neighbour)
    if (around.matches('[data-panel-page]')) return places
  }
  return []
}

/** The first place that is still there and not about to go, or the first control in it. */
function findPlace(places: (Element | null)[]): HTMLElement | undefined {
  for (const place of places) {
    if (!place?.isConnected || place.closest('[inert]')) continue
    const canHaveFocus = place === document.body || place.matches(`[tabindex], ${CONTROL}`)
    const found = canHaveFocus ? place : place.querySelector(CONTROL)
    if (found instanceof HTMLElement) return found
  }
}

/** Keeps the focus in there when the control that has it vanishes. Returns the function that ends this. */
export function holdFocus(area: HTMLElement, refocus = () => area.focus()): () => void {
  let focused: Element | null = null
  let around: Element[] = []
  const remember = () => {
    focused = document.activeElement
    around = placesAround(focused)
  }
  // Who presses beside all controls has let go. Browsers tell of a vanishing control in the same way, but earlier.
  const forget = () =>
    queueMicrotask(() => {
      if (!focused?.isConnected || document.activeElement !== document.body) return
      if (focused.closest('[inert]'))
        refocus() // it is fading away
      else if (focused.checkVisibility()) focused = null // or it is hidden until the page that follows it has loaded
    })
  const observer = new MutationObserver(() => {
    if (!focused || focused.isConnected || document.activeElement !== document.body) return
    const place = findPlace(around)
    if (place) place.focus({ preventScroll: true })
    else refocus()
  })
  observer.observe(area, { childList: true, subtree: true })
  area.addEventListener('focusin', remember)
  area.addEventListener('focusout', forget)
  remember()
  return () => {
    observer.disconnect()
    area.removeEventListener('focusin', remember)
    area.removeEventListener('focusout', forget)
  }
}

/**
 * After something closed: only when the focus would be lost with it, not when the user has moved on. It goes to the
 * first of the places that is still there and not about to go as well; that may be the body, when somebody only reads.
 */
export function returnFocus(closed: Element | null, places: (Element | null)[]) {
  const focused = document.activeElement
  const isLost = !focused || focused === document.body || closed?.contains(focused)
  if (!isLost) return
  const place = findPlace(places)
  if (place) place.focus({ preventScroll: true })
  else focusHomeOfPage()
}

/** Tab goes round inside the element that listens, instead of wandering off into the page behind it. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Tab') return
  const element = event.currentTarget
  const stops = [...element.querySelectorAll<HTMLElement>(CONTROL)].filter((stop) => stop.checkVisibility())
  const [edge, opposite] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  const focused = document.activeElement
  if (focused !== edge && focused !== element) return
  event.preventDefault()
  ;(opposite ?? element).focus()
}
