/** Nearer to the end than this, the user still reads the latest. */
const PINNED_DISTANCE = 60

/**
 * Keeps a list at its end while it grows, until the user scrolls away from there. Only the user's own scrolling counts, and
 * as long as it lasts nothing moves under the pointer. Returns the function that ends it.
 */
export function pinToEnd(list: HTMLElement, content: Element): () => void {
  let isPinned = true
  let isUserScrolling = false
  let offset = 0
  const distance = () => list.scrollHeight - list.scrollTop - list.clientHeight

  /** At the end, the end stays in its place; elsewhere the browser keeps the line there that the user reads. */
  const hold = () => {
    list.style.overflowAnchor = isPinned && !isUserScrolling ? 'none' : 'auto'
  }
  const follow = () => {
    if (!isPinned || isUserScrolling) return
    list.scrollTop = list.scrollHeight
    offset = list.scrollTop
  }
  const onScroll = () => {
    // What grows or shrinks leaves a pinned list at its end, so this was the user.
    if (list.scrollTop < offset && distance() > 1) isUserScrolling = true
    offset = list.scrollTop
    if (distance() < PINNED_DISTANCE) isPinned = true
    else if (isUserScrolling) isPinned = false
    hold()
  }
  const onScrollEnd = () => {
    isUserScrolling = false
    hold()
  }

  hold()
  follow()
  const sizes = new ResizeObserver(follow)
  sizes.observe(list)
  sizes.observe(content)
  list.addEventListener('scroll', onScroll)
  list.addEventListener('scrollend', onScrollEnd)
  return () => {
    sizes.disconnect()
    list.removeEventListener('scroll', onScroll)
    list.removeEventListener('scrollend', onScrollEnd)
  }
}
