/** Hides tool calls that a model writes as markup in its answer, while the answer streams. */

const LONGEST_TAG = 500
const TAGS = 'tool_call|tool_use|function_calls|control_screen|control_browser|control_computer'
const MARKERS = [...TAGS.split('|').map((tag) => `<${tag}`), '<|tool|>', '<|start|>assistant<|channel|>commentary to=']
const LONGEST_MARKER = Math.max(...MARKERS.map(({ length }) => length))

/** A tag may have attributes. Without its ">" it is still to come, or it is none. */
const OPENING = new RegExp(
  `<(${TAGS})\\b[^<>\\n]{0,${LONGEST_TAG}}(>?)|<\\|tool\\|>|<\\|start\\|>assistant<\\|channel\\|>commentary\\s+to=`,
  'i',
)
const LONGEST_ENDING = '</control_computer>'.length

export class ToolMarkupFilter {
  /** The end of the text so far, as long as it may turn out to be markup. */
  #held = ''
  /** What ends the markup in which the text stands. */
  #ending: RegExp | null = null

  /** Answers what can be shown by now. */
  filter(text: string): string {
    let rest = this.#held + text
    this.#held = ''
    let shown = ''
    while (rest) {
      if (this.#ending) {
        const ending = this.#ending.exec(rest)
        if (!ending) {
          this.#held = rest.slice(1 - LONGEST_ENDING) // what comes before is never read again
          break
        }
        this.#ending = null
        rest = rest.slice(ending.index + ending[0].length)
        continue
      }

      const opening = OPENING.exec(rest)
      const visible = opening ? opening.index : rest.length - heldBackLength(rest)
      shown += rest.slice(0, visible)
      rest = rest.slice(visible)
      const isComplete = opening && (!opening[1] || opening[2])
      const mayGoOn = !opening || (opening[0].length === rest.length && rest.length < LONGEST_TAG)
      if (isComplete) {
        this.#ending = endingOf(opening)
        rest = rest.slice(opening[0].length)
      } else if (mayGoOn) {
        this.#held = rest
        break
      } else {
        shown += rest[0]
        rest = rest.slice(1)
      }
    }
    return shown
  }

  /** At the end of the answer: shows what was held back; a call that never ended stays hidden. */
  flush(): string {
    const shown = this.#ending ? '' : this.#held
    this.#held = ''
    this.#ending = null
    return shown
  }
}

function endingOf([marker, tag]: RegExpExecArray): RegExp {
  if (tag) return new RegExp(`</${tag}>`, 'i')
  return marker === '<|tool|>' ? /<\|>/ : /<\|call\|>/
}

/** How much of the text's end may be the beginning of a marker. */
function heldBackLength(text: string): number {
  const tail = text.slice(1 - LONGEST_MARKER).toLowerCase()
  for (let start = tail.indexOf('<'); start >= 0; start = tail.indexOf('<', start + 1)) {
    const candidate = tail.slice(start)
    if (MARKERS.some((marker) => marker.startsWith(candidate))) return candidate.length
  }
  return 0
}
