const MAX_SILENCE_MS = 300_000

/** Tells when a coding CLI that ends with its answer has come to a standstill. While a tool is at work, it says nothing either. */
export class SilenceWatch {
  readonly #onStandstill: () => void
  #timer: NodeJS.Timeout | undefined
  #isOver = false

  constructor(onStandstill: () => void) {
    this.#onStandstill = onStandstill
    this.hear({ isToolAtWork: false })
  }

  /** With each line that the program prints. */
  hear({ isToolAtWork }: { isToolAtWork: boolean }): void {
    clearTimeout(this.#timer)
    if (!isToolAtWork && !this.#isOver) this.#timer = setTimeout(this.#onStandstill, MAX_SILENCE_MS)
  }

  end(): void {
    this.#isOver = true
    clearTimeout(this.#timer)
  }
}
