/**
 * Cuts a stream of bytes into lines. Lines are decoded whole, since a character may lie across two reads, and each byte is
 * searched once, however many reads a line takes.
 */
export class ByteLines {
  #unfinished: Buffer[] = []
  #unfinishedLength = 0

  /** The lines that end in these bytes. */
  add(bytes: Buffer): string[] {
    const lines: string[] = []
    let start = 0
    for (let end = bytes.indexOf('\n'); end !== -1; end = bytes.indexOf('\n', start)) {
      this.#keep(bytes.subarray(start, end))
      lines.push(this.takeRest())
      start = end + 1
    }
    this.#keep(bytes.subarray(start))
    return lines
  }

  /** How many bytes have come of a line whose end has not. */
  get unfinishedLength(): number {
    return this.#unfinishedLength
  }

  /** For a last line that nothing will end. */
  takeRest(): string {
    const line = Buffer.concat(this.#unfinished).toString()
    this.#unfinished = []
    this.#unfinishedLength = 0
    return line
  }

  #keep(bytes: Buffer) {
    this.#unfinished.push(bytes)
    this.#unfinishedLength += bytes.length
  }
}
