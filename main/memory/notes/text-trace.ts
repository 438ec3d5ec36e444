const MIN_BITS = 256
const MAX_BITS = 65_536

/**
 * What is kept of a text to tell, without reading it again, that it does not hold another: a bit for each run of three
 * characters that occurs in it. That takes a sixth of the text's size.
 */
export class TextTrace {
  readonly #bits: Uint32Array
  readonly #lastPlace: number

  constructor(text: string) {
    const size = 2 ** Math.ceil(Math.log2(Math.min(Math.max(text.length, MIN_BITS), MAX_BITS)))
    this.#bits = new Uint32Array(size / 32)
    this.#lastPlace = size - 1
    for (let end = 2; end < text.length; end++) {
      const place = this.#placeOfRun(text, end)
      this.#bits[place >>> 5]! |= 1 << (place & 31)
    }
  }

  /** False only when the text does not hold `part`. */
  mayHold(part: string): boolean {
    for (let end = 2; end < part.length; end++) {
      const place = this.#placeOfRun(part, end)
      if ((this.#bits[place >>> 5]! & (1 << (place & 31))) === 0) return false
    }
    return true
  }

  #placeOfRun(text: string, end: number): number {
    const run = text.charCodeAt(end - 2) * 0x1f1f + text.charCodeAt(end - 1) * 0x83 + text.charCodeAt(end)
    return (Math.imul(run, 0x9e3779b1) >>> 8) & this.#lastPlace
  }
}
