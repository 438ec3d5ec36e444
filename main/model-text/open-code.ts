/** Follows a text, also while it is still being written, to tell whether it stands in code. Tags there are a part of the code. */
export class OpenCode {
  /** What opened the code: three backticks begin a block, and one of them a few words of a line. */
  #mark = ''

  get isOpen(): boolean {
    return this.#mark !== ''
  }

  /** The three backticks of a block must come together. */
  follow(text: string): void {
    for (const [mark] of text.matchAll(/```|`|\n/g)) {
      if (mark === '```') this.#mark = this.#mark === mark ? '' : mark
      else if (this.#mark !== '```') this.#mark = mark === '`' && !this.#mark ? mark : ''
    }
  }
}
