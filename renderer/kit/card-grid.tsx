import { createRef, PureComponent, type ReactNode } from 'react'
import './card-grid.css'

const GLIDE: KeyframeAnimationOptions = { duration: 220, easing: 'ease' }

type Places = Map<Element, DOMRect>
type Snapshot = { places: Places; expanded: Element | null; focusedAt: number }

/**
 * Cards in columns; one that is expanded takes a whole row, and comes to the middle of the list. They glide to their
 * places when these change, as far as they are in sight: there may be thousands. A class, because only classes are told
 * before the page changes.
 */
export class CardGrid extends PureComponent<{ columns?: 2 | 3; children: ReactNode }> {
  readonly #grid = createRef<HTMLDivElement>()

  override getSnapshotBeforeUpdate(): Snapshot {
    const grid = this.#grid.current!
    const focused = document.activeElement
    const focusedAt = grid.contains(focused) ? [...grid.children].findIndex((card) => card.contains(focused)) : -1
    return { places: placesInSight(grid), expanded: findExpanded(grid), focusedAt }
  }

  override componentDidUpdate(_props: unknown, _state: unknown, before: Snapshot) {
    const grid = this.#grid.current!
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
    if (!isStill) {
      for (const [card, place] of placesInSight(grid)) {
        const old = before.places.get(card)
        if (old) glide(card, old, place)
      }
    }
    if (before.focusedAt >= 0) keepFocus(grid, before.focusedAt)
    const expanded = findExpanded(grid)
    if (expanded && expanded !== before.expanded) void centre(expanded, isStill ? 'instant' : 'smooth')
  }

  override render() {
    return (
      <div className="kit-card-grid" data-columns={this.props.columns} ref={this.#grid}>
        {this.props.children}
      </div>
    )
  }
}

function glide(card: Element, from: DOMRect, to: DOMRect) {
  const [x, y] = [from.left - to.left, from.top - to.top]
  const [wider, higher] = [Math.max(0, to.width - from.width), Math.max(0, to.height - from.height)]
  if (x || y) card.animate({ translate: [`${x}px ${y}px`, 'none'] }, GLIDE)
  if (wider || higher) card.animate({ clipPath: [`inset(0 ${wider}px ${higher}px 0)`, 'inset(0)'] }, GLIDE)
}

/**
 * When the pressed button is gone, its card has the focus; when the card goes elsewhere, the one that takes its place. So
 * whoever uses the keyboard goes on where they were.
 */
function keepFocus(grid: HTMLElement, at: number) {
  const focused = document.activeElement
  const card = (grid.children[at] ?? grid.lastElementChild) as HTMLElement | null
  if (!card || card === focused || (focused !== document.body && focused?.parentElement !== grid)) return
  card.tabIndex = -1
  card.focus({ preventScroll: true })
}

function findExpanded(grid: HTMLElement): Element | null {
  return grid.querySelector(':scope > [data-expanded="true"]')
}

/** When it has come to rest, unless it was closed on the way. */
async function centre(card: Element, behavior: ScrollBehavior) {
  await Promise.allSettled(card.getAnimations().map(({ finished }) => finished))
  const list = card.closest('.kit-scroll-area')
  if (!list || !card.matches('[data-expanded="true"]')) return
  const [view, place] = [list.getBoundingClientRect(), card.getBoundingClientRect()]
  list.scrollBy({ top: place.top - view.top - (view.height - place.height) / 2, behavior })
}

/** The cards stand in their order, so the first in sight is found in a few steps. */
function placesInSight(grid: HTMLElement): Places {
  const cards = grid.children
  const places: Places = new Map()
  const view = grid.closest('.kit-scroll-area')?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight }
  let [first, end] = [0, cards.length]
  while (first < end) {
    const middle = (first + end) >> 1
    if (cards[middle]!.getBoundingClientRect().bottom < view.top) first = middle + 1
    else end = middle
  }
  for (let at = first; at < cards.length; at++) {
    const place = cards[at]!.getBoundingClientRect()
    if (place.top > view.bottom) break
    places.set(cards[at]!, place)
  }
  return places
}
