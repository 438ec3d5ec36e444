/** So close together that the smallest movement crosses one. */
const SHARES_IN_VIEW = Array.from({ length: 101 }, (_, index) => index / 100)

/**
 * Calls `moved` when the element changes its size or leaves the place in the window where it stands now, and at the
 * beginning. Returns the function that ends it.
 */
export function watchPlace(element: Element, moved: () => void): () => void {
  const { top, right, bottom, left } = element.getBoundingClientRect()
  const distances = [top, innerWidth - right, innerHeight - bottom, left]
  // What is observed is just that place, and the share of the element that lies in it.
  const rootMargin = distances.map((distance) => `${-Math.floor(distance)}px`).join(' ')
  const places = new IntersectionObserver(moved, { rootMargin, threshold: SHARES_IN_VIEW })
  const sizes = new ResizeObserver(moved)
  places.observe(element)
  sizes.observe(element)
  return () => {
    places.disconnect()
    sizes.disconnect()
  }
}
