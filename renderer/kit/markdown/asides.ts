/** What the repairs take a placeholder for: nothing, a word, a piece of code or a block of code. */
type Guise = '' | '0' | '`' | '```'
/** Drawing needs marks that nobody wrote, such as a backslash before a star; whoever copies a text wants none of them. */
type Form = 'drawn' | 'written'

/** Parts of a text that wait while the rest of it is repaired. In their places stand placeholders. */
export class Asides {
  /** This code point is no character, so no text has a use for it. */
  static readonly START = '\uFDD0'
  readonly #parts: Record<Form, string>[] = []

  /** Answers the placeholder. */
  take(drawn: string, guise: Guise = '', written = drawn): string {
    return `${guise}${Asides.START}${this.#parts.push({ drawn, written }) - 1}\uFDD1${guise}`
  }

  putBack(text: string, form: Form): string {
    return text.replace(/(```|[`0]|)\uFDD0(\d+)\uFDD1\1/g, (_, _guise, index: string) =>
      this.putBack(this.#parts[Number(index)]?.[form] ?? '', form),
    )
  }
}
