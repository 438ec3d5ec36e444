/** The app carries out most calls one after the other, so a thousand from an orb would keep everybody else's waiting. */
const MAX_CALLS_AT_ONCE = 100

/** Lets a number of an orb's calls go on at once, and the others wait. */
export class CallTurns {
  #waiting: (() => Promise<void>)[] = []
  #running = 0

  add(call: () => Promise<void>): void {
    this.#waiting.push(call)
    void this.#runNext()
  }

  /** What has not begun never will. */
  end(): void {
    this.#waiting = []
  }

  async #runNext() {
    const call = this.#running < MAX_CALLS_AT_ONCE && this.#waiting.shift()
    if (!call) return
    this.#running++
    try {
      await call()
    } finally {
      this.#running--
      void this.#runNext()
    }
  }
}
