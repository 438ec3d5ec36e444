/** Hides tool calls that a model writes as markup in its answer, while the answer streams. */
import { OpenCode } from '../../model-text/open-code.ts'
import { parseTextToolCalls } from '../../model-text/text-tool-calls.ts'

const MAX_TAG_LENGTH = 500
const TAGS = 'tool_call|tool_use|function_calls|control_screen|control_browser|control_computer'
const MARKERS = [...TAGS.split('|').map((tag) => `<${tag}`), '<|tool|>', '<|start|>assistant<|channel|>commentary to=']
const MAX_MARKER_LENGTH = Math.max(...MARKERS.map(({ length }) => length))

/** A tag may have attributes. Without its ">" it is still to come, or it is none. */
const OPENING = new RegExp(
  `<(${TAGS})\\b[^<>\\n]{0,${MAX_TAG_LENGTH}}(>?)|<\\|tool\\|>|<\\|start\\|>assistant<\\|channel\\|>commentary\\s+to=`,
  'i',
)
/** Behind a tag that the answer only mentions. Three of them begin a code block, which may be a call's content. */
const SINGLE_BACKTICK = /^`[^`]/
/** A call does not go on behind the code block in which it began. */
const END_OF_CODE = '\n```'
const MAX_ENDING_LENGTH = '</control_computer>'.length

type Dependencies = {
  /** Whether the model only repeats a call, as part of a text that the user asked for. */
  isQuoted: (call: string) => boolean
  isOffered: (toolName: string) => boolean
}

export class ToolMarkupFilter {
  readonly #dependencies: Dependencies
  /** The end of the text so far, as long as it may turn out to be markup. */
  #held = ''
  /** What ends the markup in which the text stands. */
  #ending: RegExp | null = null
  /** The markup in which the text stands, as far as it has been read. */
  #hidden = ''
  /** Of what is shown. */
  readonly #code = new OpenCode()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers what can be shown by now. */
  filter(text: string): string {
    let rest = this.#held + text
    this.#held = ''
    let shown = ''
    const show = (piece: string) => {
      shown += piece
      this.#code.follow(piece)
    }
    while (rest) {
      if (this.#ending) {
        const ending = this.#ending.exec(rest)
        const read = ending ? ending.index + ending[0].length : Math.max(0, rest.length + 1 - MAX_ENDING_LENGTH)
        this.#hidden += rest.slice(0, read)
        rest = rest.slice(read)
        if (!ending) {
          this.#held = rest
          break
        }
        if (ending[0] === END_OF_CODE || this.#isOnlyText(this.#hidden)) show(this.#hidden)
        this.#ending = null
        continue
      }

      const opening = OPENING.exec(rest)
      const visible = opening ? opening.index : rest.length - heldBackLength(rest)
      show(rest.slice(0, visible))
      rest = rest.slice(visible)
      const isComplete = opening && (!opening[1] || opening[2])
      const behind = opening ? rest.slice(opening[0].length, opening[0].length + 2) : ''
      const mayGoOn = isComplete ? behind === '' || behind === '`' : behind === '' && rest.length < MAX_TAG_LENGTH
      if (mayGoOn) {
        this.#held = rest
        break
      }
      if (isComplete && !SINGLE_BACKTICK.test(behind)) {
        this.#ending = endingOf(opening, this.#code.isOpen)
        this.#hidden = opening[0]
        rest = rest.slice(opening[0].length)
      } else {
        show(rest[0]!)
        rest = rest.slice(1)
      }
    }
    return shown
  }

  /** Many models put a call into a code block, but one of a tool that is not there is an example. */
  #isOnlyText(call: string): boolean {
    const { isQuoted, isOffered } = this.#dependencies
    if (isQuoted(call)) return true
    return this.#code.isOpen && !parseTextToolCalls(call).calls.some(({ name }) => isOffered(name))
  }

  /** At the end of the answer: shows what was held back; a call that never ended stays hidden. */
  flush(): string {
    const shown = this.filter('\n').slice(0, -1) // with a new line, nothing can turn into markup any more
    this.#held = ''
    this.#ending = null
    return shown
  }
}

function endingOf([marker, tag]: RegExpExecArray, isInCode: boolean): RegExp {
  if (tag) return new RegExp(isInCode ? `</${tag}>|${END_OF_CODE}` : `</${tag}>`, 'i')
  return marker === '<|tool|>' ? /<\|>/ : /<\|call\|>/
}

/** How much of the text's end may be the beginning of a marker. */
function heldBackLength(text: string): number {
  const tail = text.slice(1 - MAX_MARKER_LENGTH).toLowerCase()
  for (let start = tail.indexOf('<'); start >= 0; start = tail.indexOf('<', start + 1)) {
    const candidate = tail.slice(start)
    if (MARKERS.some((marker) => marker.startsWith(candidate))) return candidate.length
  }
  return 0
}
