/** Keeps the end of what comes in many pieces. It is cut only now and then, since each cut copies what is kept. */
export class EndOfText {
  readonly #maxLength: number
  #kept = ''

  constructor(maxLength: number) {
    this.#maxLength = maxLength
  }

  get text(): string {
    return this.#kept.slice(-this.#maxLength)
  }

  add(piece: string): void {
    this.#kept += piece
    if (this.#kept.length > 2 * this.#maxLength) this.#kept = this.text
  }
}
