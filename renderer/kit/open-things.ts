/**
 * Closes pop-ups and dialogs: the only place that listens for presses outside and for Escape. A page has one, which
 * knows everything that is open in the order it was opened.
 */
import { placesAround } from './focus.ts'

export type OpenThing = {
  /** What this one was opened from, such as the menu of a flyout. A press in here is a press in there too. */
  openedFrom: OpenThing | null
  element(): Element | null
  /** A press on the trigger is left to the trigger, which closes what it opened. */
  trigger?(): Element | null
  onPressOutside?(): void
  /** Left out by what answers to no key: Escape then goes to what lies below. */
  onEscape?(): void
  /** For what stands beside a page that stays in use: whether the key is meant for it when pressed there. */
  hearsEscapeFrom?(target: Element): boolean
  /** Where the focus was before, for what has no trigger. */
  focusedBefore?: (Element | null)[]
}

export class OpenThings {
  readonly #open: OpenThing[] = []
  #opened: ((thing: OpenThing) => void) | undefined

  /** Starts listening; returns the function that ends it. */
  listen(document: Pick<Document, 'addEventListener' | 'removeEventListener'>): () => void {
    const listeners = [
      ['pointerdown', (event: Event) => this.#press(event.target as Node), true],
      ['keydown', (event: Event) => this.#escape(event as KeyboardEvent, 'capture'), true],
      ['keydown', (event: Event) => this.#escape(event as KeyboardEvent, 'bubble'), false],
    ] as const
    for (const [type, listener, capture] of listeners) document.addEventListener(type, listener, capture)
    return () => {
      for (const [type, listener, capture] of listeners) document.removeEventListener(type, listener, capture)
    }
  }

  /** Returns the function that takes it off again. */
  add(thing: OpenThing): () => void {
    this.#open.push(thing)
    this.#opened?.(thing)
    return () => {
      this.#open.splice(this.#open.indexOf(thing), 1)
    }
  }

  /** For the page's window, which may have to move for what opens. Returns the function that ends it. */
  onOpened(run: (thing: OpenThing) => void): () => void {
    this.#opened = run
    return () => {
      this.#opened = undefined
    }
  }

  /** Where the focus can go back to: the element, its surroundings, and what has opened the pop-ups and dialogs around it. */
  waysBack(element: Element | null): (Element | null)[] {
    const places = [element, ...placesAround(element)]
    const thing = this.#open.findLast((thing) => thing.element()?.contains(element))
    if (!thing) return places
    const frame = element?.parentElement?.closest('[tabindex="-1"]') ?? null
    const before = thing.trigger ? this.waysBack(thing.trigger()) : (thing.focusedBefore ?? [])
    return [...places, frame, ...before]
  }

  #press(target: Node) {
    const pressed = new Set<OpenThing>()
    const innermost = this.#open.findLast(
      (thing) => thing.element()?.contains(target) || thing.trigger?.()?.contains(target),
    )
    for (let thing = innermost ?? null; thing; thing = thing.openedFrom) pressed.add(thing)
    for (const thing of this.#open.toReversed()) if (!pressed.has(thing)) thing.onPressOutside?.()
  }

  /**
   * A field inside the topmost thing may use Escape for itself, by preventing the default, so that thing waits until
   * the key has passed the field. Everywhere else the key is taken before the page sees it: a composer must not stop
   * its task when a menu was meant.
   */
  #escape(event: KeyboardEvent, phase: 'capture' | 'bubble') {
    if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
    const target = event.target as Element
    const topmost = this.#open.findLast((thing) => thing.onEscape && thing.hearsEscapeFrom?.(target) !== false)
    if (!topmost) return
    const isInside = topmost.element()?.contains(target) ?? false
    if (isInside !== (phase === 'bubble')) return
    event.preventDefault()
    event.stopPropagation()
    topmost.onEscape?.()
  }
}
