/**
 * All agents hear of a message at once, and each asks a model what to do about it: with a coding CLI, that is a process of
 * 140 MB. Only some do so at the same time. Those who wait often need not ask any more when their turn comes.
 */
const MAX_AT_ONCE = 4

export class ClassifierTurns {
  #running = 0
  readonly #waiting: (() => void)[] = []

  /** Runs the work once there is room, and never before the caller goes on: a message is first shown, then judged. */
  async take<Value>(work: () => Promise<Value>): Promise<Value> {
    const turn = new Promise<void>((resolve) => this.#waiting.push(resolve))
    this.#callNext()
    await turn
    try {
      return await work()
    } finally {
      this.#running--
      this.#callNext()
    }
  }

  #callNext(): void {
    if (this.#running >= MAX_AT_ONCE || this.#waiting.length === 0) return
    this.#running++
    this.#waiting.shift()!()
  }
}
