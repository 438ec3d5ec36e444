/** Moving the keyboard focus in and out of what opens over the page. */
import type { KeyboardEvent } from 'react'

const CONTROL = ':is(a[href], button:enabled, input:enabled, select:enabled, textarea:enabled):not([tabindex="-1"])'

/** Into what just opened. Someone who moves with the keyboard goes straight to its first control. */
export function takeFocus(opened: HTMLElement | null, withKeyboard: boolean) {
  const first = opened?.querySelector<HTMLElement>(`[role^="menuitem"], ${CONTROL}`)
  ;(withKeyboard && first ? first : opened)?.focus()
}

/** Marks where the focus goes when the control that had it is gone: to where the user writes, or to a headline. */
export const focusHome = { 'data-focus-home': '' }

export function focusHomeOfPage() {
  document.querySelector<HTMLElement>('[data-focus-home]')?.focus({ preventScroll: true })
}

/** Keeps the focus in there when the control that has it vanishes. Returns the function that ends this. */
export function holdFocus(area: HTMLElement, refocus = () => area.focus()): () => void {
  let focused: Element | null = null
  const remember = () => {
    focused = document.activeElement
  }
  // Who presses beside all controls has let go. Browsers tell of a vanishing control in the same way, but earlier.
  const forget = () =>
    queueMicrotask(() => {
      if (!focused?.isConnected || document.activeElement !== document.body) return
      if (focused.closest('[inert]'))
        refocus() // it is fading away
      else focused = null
    })
  const observer = new MutationObserver(() => {
    if (focused && !focused.isConnected && document.activeElement === document.body) refocus()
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
  const place = places.find((element) => element?.isConnected && !element.closest('[inert]'))
  if (place instanceof HTMLElement) place.focus()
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
