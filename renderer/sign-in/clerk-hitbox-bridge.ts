/**
 * The hosted sign-in kit knows nothing of the marks by which the overlay takes the mouse and a press moves the window, so its
 * pop-ups get them as they appear.
 */
import { floatingMarks } from '../kit/overlay-marks.ts'

const CLERK_HITBOX_SELECTORS = [
  '.cl-modalBackdrop',
  '.cl-modalContent',
  '.cl-userButtonPopoverCard',
  '.cl-userProfile-modal',
  '.cl-userProfile-root',
  '.cl-card',
  '.cl-rootBox',
  '[data-clerk-modal-root]',
  '[data-floating-ui-portal]',
].join()

/** For as long as the page lives. */
export function startClerkHitboxBridge(body: HTMLElement) {
  const mark = () => {
    for (const element of body.querySelectorAll(CLERK_HITBOX_SELECTORS)) {
      for (const [name, value] of Object.entries(floatingMarks)) element.setAttribute(name, value)
    }
  }
  mark()
  new MutationObserver((changes) => {
    if (changes.some(({ addedNodes }) => [...addedNodes].some(holdsPopUp))) mark()
  }).observe(body, { childList: true, subtree: true })
}

function holdsPopUp(node: Node): boolean {
  if (!(node instanceof Element)) return false
  return node.matches(CLERK_HITBOX_SELECTORS) || node.querySelector(CLERK_HITBOX_SELECTORS) !== null
}
