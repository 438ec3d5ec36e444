/** How far beyond the view items are drawn. */
const MARGIN = '1500px 0px'
/** An item with one of these, or with the focus or a part of the selection, would lose what the user did in it. */
const IN_USE = 'iframe, audio, video, [aria-expanded="true"]'

type Change = (isNear: boolean, height: number) => void

/**
 * Tells the items of a list when they come near the view and when they have left it, so that a long list costs no more than
 * what is to be seen of it.
 */
export class NearItems {
  readonly #changes = new Map<Element, Change>()
  #observer: IntersectionObserver | undefined

  /** Returns the function that ends it. */
  follow(item: Element, list: Element, change: Change): () => void {
    this.#observer ??= new IntersectionObserver((entries) => this.#tell(entries), { root: list, rootMargin: MARGIN })
    this.#changes.set(item, change)
    this.#observer.observe(item)
    return () => {
      this.#changes.delete(item)
      this.#observer?.unobserve(item)
    }
  }

  #tell(entries: IntersectionObserverEntry[]) {
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      if (isIntersecting || !isInUse(target)) this.#changes.get(target)?.(isIntersecting, boundingClientRect.height)
    }
  }
}

function isInUse(item: Element): boolean {
  const selection = getSelection()
  const isSelected = selection !== null && !selection.isCollapsed && selection.containsNode(item, true)
  return isSelected || item.contains(document.activeElement) || item.querySelector(IN_USE) !== null
}
