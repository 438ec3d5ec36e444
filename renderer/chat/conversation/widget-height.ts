const MAX_ANSWERS = 8
/** A report that comes this soon may only answer the last change of the frame. */
const ANSWER_MS = 250

/** Follows the height of a widget, but not one that grows with its frame and so would grow for ever. */
export class WidgetHeight {
  readonly #change: (height: number) => void
  #changedAt = 0
  #answers = 0
  /** Tells the end of a movement that took more reports than were followed. */
  #last: ReturnType<typeof setTimeout> | 'told' | undefined

  constructor(change: (height: number) => void) {
    this.#change = change
  }

  follow(height: number): void {
    const isAnswer = Date.now() - this.#changedAt < ANSWER_MS
    this.#answers = isAnswer ? this.#answers + 1 : 0
    if (this.#last === 'told' && isAnswer) return
    clearTimeout(this.#last === 'told' ? undefined : this.#last)
    this.#last = undefined
    if (this.#answers <= MAX_ANSWERS) this.#set(height)
    else {
      this.#last = setTimeout(() => {
        this.#last = 'told'
        this.#set(height)
      }, ANSWER_MS)
    }
  }

  #set(height: number) {
    this.#changedAt = Date.now()
    this.#change(Math.ceil(height))
  }
}
