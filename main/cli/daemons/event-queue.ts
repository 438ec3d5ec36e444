/** Hands on what comes at its own pace to whoever takes it, in order. */
export class EventQueue<Event> {
  readonly #events: Event[] = []
  #wake: (() => void) | null = null

  push(event: Event): void {
    this.#events.push(event)
    this.#wake?.()
  }

  /** What is there already. */
  takeAll(): Event[] {
    return this.#events.splice(0)
  }

  async take(): Promise<Event> {
    while (this.#events.length === 0) {
      await new Promise<void>((resolve) => {
        this.#wake = resolve
      })
    }
    return this.#events.shift()!
  }
}
