import { setAwakeTimeout } from './awake-timeout.ts'

const MAX_SILENCE_MS = 300_000

/** Tells when a coding CLI that ends with its answer has come to a standstill. While a tool is at work, it says nothing either. */
export class SilenceWatch {
  readonly #onStandstill: () => void
  #stopTimer: (() => void) | undefined
  #isOver = false

  constructor(onStandstill: () => void) {
    this.#onStandstill = onStandstill
    this.hear({ isToolAtWork: false })
  }

  /** With each line that the program prints. */
  hear({ isToolAtWork }: { isToolAtWork: boolean }): void {
    this.#stopTimer?.()
    if (!isToolAtWork && !this.#isOver) this.#stopTimer = setAwakeTimeout(this.#onStandstill, MAX_SILENCE_MS)
  }

  end(): void {
    this.#isOver = true
    this.#stopTimer?.()
  }
}
