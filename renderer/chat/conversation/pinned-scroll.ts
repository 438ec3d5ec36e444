/** Nearer to the end than this, the user still reads the latest. */
const PINNED_DISTANCE = 60
/** A slow hand turns the wheel again within this time. */
const REST_MS = 200
/** By then, what the user opened has its full height. It gets there frame by frame, and on a slow computer those are rare. */
const OPENED_MS = 300
const MAX_FRAME_MS = 40

/**
 * Keeps a list at its end while it grows, until the user scrolls away from there. Only the user's own scrolling counts, and
 * as long as it lasts nothing moves under the pointer. Returns the function that ends it.
 */
export function pinToEnd(list: HTMLElement, content: Element): () => void {
  let isPinned = true
  let isUserScrolling = false
  let resting: ReturnType<typeof setTimeout> | undefined
  /** The next frame in which something opens, or 0. */
  let opening = 0
  /** As they were last seen. */
  let offset = 0
  let height = 0
  let length = 0
  const look = () => {
    offset = list.scrollTop
    height = list.clientHeight
    length = list.scrollHeight
  }
  const distance = () => list.scrollHeight - list.scrollTop - list.clientHeight

  /** At the end, the end stays in its place; elsewhere the browser keeps the line there that the user reads. */
  const hold = () => {
    list.style.overflowAnchor = isPinned && !isUserScrolling ? 'none' : 'auto'
  }
  const follow = () => {
    if (isPinned && !isUserScrolling) list.scrollTop = list.scrollHeight
    look()
  }
  const onScroll = () => {
    clearTimeout(resting)
    // Where the list has more room or less text, the browser moves it down itself, and more text may have come since.
    const isMoved = list.clientHeight > height || list.scrollHeight < length
    if (!isMoved && list.scrollTop < offset && distance() > 1) isUserScrolling = true
    look()
    if (distance() < PINNED_DISTANCE) isPinned ||= !opening
    else if (isUserScrolling) isPinned = false
    hold()
  }
  const onScrollEnd = () => {
    resting = setTimeout(() => {
      isUserScrolling = false
      hold()
    }, REST_MS)
  }
  /** Whoever opens something wants to read it from its beginning. */
  const onClick = ({ target }: Event) => {
    if (!(target as Element).closest('[aria-expanded="false"]')) return
    isPinned = false
    hold()
    cancelAnimationFrame(opening)
    awaitHeight(OPENED_MS, performance.now())
  }
  const awaitHeight = (left: number, lastFrame: number) => {
    opening = requestAnimationFrame((now) => {
      if (left > 0) return awaitHeight(left - Math.min(now - lastFrame, MAX_FRAME_MS), now)
      opening = 0
      isPinned = distance() < PINNED_DISTANCE
      hold()
    })
  }

  hold()
  follow()
  const sizes = new ResizeObserver(follow)
  sizes.observe(list)
  sizes.observe(content)
  list.addEventListener('scroll', onScroll)
  list.addEventListener('scrollend', onScrollEnd)
  list.addEventListener('click', onClick)
  return () => {
    clearTimeout(resting)
    cancelAnimationFrame(opening)
    sizes.disconnect()
    list.removeEventListener('scroll', onScroll)
    list.removeEventListener('scrollend', onScrollEnd)
    list.removeEventListener('click', onClick)
  }
}
