/** Tells what a model thinks between think tags from what it says, while its answer streams. */
import { OpenCode } from '../../model-text/open-code.ts'

/** Between backticks, a tag is only mentioned. The second of them may still be to come. */
const TAG = /`<\/?think(?:ing)?>`|(?<!`(?=<\/?think(?:ing)?>$))<(?<end>\/?)think(?:ing)?>/i
const UNFINISHED_TAG = /`*<\/?(?:t(?:h(?:i(?:n(?:k(?:i(?:n(?:g)?)?)?)?)?)?)?)?$|`+(?:<\/?think(?:ing)?>)?$/i

export type SplitText = { kind: 'visible' | 'thinking'; text: string }

export class ThinkTagSplitter {
  /** The end of the text so far, when it may be the beginning of a tag. */
  #held = ''
  #isThinking = false
  #thought = ''
  readonly #code = new OpenCode()

  /** A thought comes out whole, at its closing tag. */
  split(text: string): SplitText[] {
    const pieces: SplitText[] = []
    let rest = this.#held + text
    for (let tag = TAG.exec(rest); tag; tag = TAG.exec(rest)) {
      const [text] = tag
      const isMentioned = text.startsWith('`')
      const end = tag.index + text.length
      this.#take(rest.slice(0, isMentioned ? end : tag.index), pieces)
      rest = rest.slice(end)
      if (isMentioned) continue
      if (!this.#isThinking && this.#code.isOpen) this.#take(text, pieces)
      else if (tag.groups?.['end'])
        this.#endThought(pieces) // a closing tag without an opening one just disappears
      else this.#isThinking = true
    }
    this.#held = UNFINISHED_TAG.exec(rest.slice(-'```</thinking>'.length))?.[0] ?? ''
    this.#take(rest.slice(0, rest.length - this.#held.length), pieces)
    return pieces
  }

  /** At the end of the answer, a thought that is still open ends too. */
  flush(): SplitText[] {
    const pieces: SplitText[] = []
    this.#take(this.#held, pieces)
    this.#held = ''
    this.#endThought(pieces)
    return pieces
  }

  #take(text: string, pieces: SplitText[]) {
    if (this.#isThinking) this.#thought += text
    else if (text) {
      this.#code.follow(text)
      pieces.push({ kind: 'visible', text })
    }
  }

  #endThought(pieces: SplitText[]) {
    const text = this.#thought.trim()
    if (text) pieces.push({ kind: 'thinking', text })
    this.#thought = ''
    this.#isThinking = false
  }
}
