/** A Mac counts its sleep, too, and with one long timer every run would be over as it wakes up. */
const STEP_MS = 10_000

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
    this.#leftMs -= Math.min(this.#now() - this.#startedAt, STEP_MS)
  }

  #resume() {
    this.#startedAt = this.#now()
    const stepMs = Math.min(Math.max(0, this.#leftMs), STEP_MS)
    const endStep = () => {
      this.#leftMs -= stepMs
      if (this.#leftMs > 0) this.#resume()
      else this.#onTimeout()
    }
    this.#timer = setTimeout(endStep, stepMs).unref() // a run that hangs when the app ends must not hold it up
  }
}
