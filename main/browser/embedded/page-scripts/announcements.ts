/**
 * What the page tells a screen reader at once, such as "Added to your cart" or why it took no order. Much of it is gone again before
 * an agent takes its next look.
 */
export const ANNOUNCEMENTS_SCRIPT = `(() => {
  const regions = '[role=alert], [role=status], [aria-live=polite], [aria-live=assertive]'
  return [...document.querySelectorAll(regions)]
    .filter((region) => !region.querySelector(regions) && region.checkVisibility({ visibilityProperty: true }))
    .map((region) => region.innerText.trim().slice(0, 300))
    .filter(Boolean)
})()`
