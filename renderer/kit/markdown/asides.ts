/** What the repairs take a placeholder for: nothing, a word, a piece of code or a block of code. */
type Guise = '' | '0' | '`' | '```'

/** Parts of a text that wait while the rest of it is repaired. In their places stand placeholders. */
export class Asides {
  /** This code point is no character, so no text has a use for it. */
  static readonly START = '\uFDD0'
  readonly #parts: string[] = []

  /** Answers the placeholder. */
  take(part: string, guise: Guise = ''): string {
    return `${guise}${Asides.START}${this.#parts.push(part) - 1}\uFDD1${guise}`
  }

  putBack(text: string): string {
    return text.replace(/(```|[`0]|)\uFDD0(\d+)\uFDD1\1/g, (_, _guise, index: string) =>
      this.putBack(this.#parts[Number(index)] ?? ''),
    )
  }
}
