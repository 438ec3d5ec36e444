/** Limits how long a run works. While it waits for somebody, its clock stands still. */
export class RunClock {
  readonly #onTimeout: () => void
  readonly #now: () => number
  #leftMs: number
  #startedAt = 0
  #timer: NodeJS.Timeout | undefined
  #waits = 0
  #isStopped = false

  constructor(limitMs: number, onTimeout: () => void, now = () => performance.now()) {
    this.#leftMs = limitMs
    this.#onTimeout = onTimeout
    this.#now = now
    this.#resume()
  }

  /** Call the answer when the wait is over. */
  hold(): () => void {
    if (this.#waits++ === 0) this.#pause()
    let isOver = false
    return () => {
      if (isOver) return
      isOver = true
      if (--this.#waits === 0 && !this.#isStopped) this.#resume()
    }
  }

  stop(): void {
    this.#isStopped = true
    clearTimeout(this.#timer)
  }

  #pause() {
    clearTimeout(this.#timer)
    this.#leftMs -= this.#now() - this.#startedAt
  }

  #resume() {
    this.#startedAt = this.#now()
    // A run that hangs when the app ends must not hold it up.
    this.#timer = setTimeout(this.#onTimeout, Math.max(0, this.#leftMs)).unref()
  }
}
