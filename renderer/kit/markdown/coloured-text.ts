/*
 * Turns code into lines of pieces, each with the name of its colour. A reader remembers the last
 * code, its syntax tree and its lines, which belong together. When new code begins with the old,
 * the tree is reused for parsing and only the last lines are coloured again; other code is read
 * from the start.
 */
import { type Parser, type Tree, TreeFragment } from '@lezer/common'
import { highlightCode, tagHighlighter, tags } from '@lezer/highlight'

/** `colour` names what the piece is; `coloured-code.css` has the colours. */
export type CodeLine = readonly { text: string; colour: string }[]

/** More text may change how the lines just above it are read, but hardly any further up. */
const REVISED_LINES = 30

/** Colours code that grows at its end. Lines that are done are not read again. */
export class ColouredText {
  readonly #parser: Parser
  #code = ''
  #tree: Tree | undefined
  #lines: readonly CodeLine[] = []

  constructor(parser: Parser) {
    this.#parser = parser
  }

  read(code: string): readonly CodeLine[] {
    if (this.#tree && code === this.#code) return this.#lines
    // Code that was changed rather than continued makes the old tree and lines useless, so both
    // are dropped.
    const known = code.startsWith(this.#code) ? this.#tree : undefined
    const end = this.#code.length
    // A pure insertion at the old end: growing from 10 to 14 characters replaces 10 to 10 by 10 to
    // 14.
    const added = { fromA: end, toA: end, fromB: end, toB: code.length }
    const tree = this.#parser.parse(code, known && TreeFragment.applyChanges(TreeFragment.addTree(known), [added]))

    const done = known ? this.#lines.slice(0, -REVISED_LINES) : []
    const start = done.length ? startOfLastLines(this.#code, REVISED_LINES) : 0
    this.#lines = [...done, ...colourLines(code, tree, start)]
    // Set only now, because the start above is measured in the old code.
    this.#code = code
    this.#tree = tree
    return this.#lines
  }
}

/**
 * Needs more than `count` lines, which the caller makes sure of. For "a\nb\nc" and 2, the start
 * goes from 6 to 4 to 2, where "b" begins.
 */
function startOfLastLines(code: string, count: number): number {
  let start = code.length + 1
  for (let line = 0; line < count; line++) start = code.lastIndexOf('\n', start - 2) + 1
  return start
}

/**
 * `start` must be the beginning of a line, or the first line would lack its head. Line breaks open
 * a new line and are in no piece.
 */
function colourLines(code: string, tree: Tree, start: number): CodeLine[] {
  const lines: { text: string; colour: string }[][] = [[]]
  highlightCode(
    code,
    tree,
    COLOURS,
    (text, colour) => void lines.at(-1)!.push({ text, colour }),
    () => void lines.push([]),
    start,
  )
  return lines
}

/**
 * A tag that is not listed takes the class of its nearest listed parent, as line comments do from
 * `comment`. Without one, the colour is empty.
 */
const COLOURS = tagHighlighter([
  { tag: [tags.keyword, tags.operatorKeyword, tags.modifier, tags.self], class: 'keyword' },
  { tag: [tags.string, tags.special(tags.string), tags.regexp, tags.attributeValue], class: 'string' },
  { tag: [tags.number, tags.bool, tags.null, tags.atom, tags.escape, tags.color, tags.unit], class: 'constant' },
  { tag: [tags.comment, tags.quote], class: 'comment' },
  { tag: [tags.typeName, tags.className, tags.namespace, tags.tagName], class: 'type' },
  {
    tag: [tags.function(tags.variableName), tags.function(tags.propertyName), tags.macroName, tags.labelName],
    class: 'function',
  },
  { tag: [tags.propertyName, tags.attributeName, tags.definition(tags.propertyName)], class: 'property' },
  { tag: [tags.meta, tags.processingInstruction, tags.annotation], class: 'meta' },
  { tag: [tags.heading, tags.strong], class: 'heading' },
  { tag: [tags.inserted], class: 'inserted' },
  { tag: [tags.deleted, tags.invalid], class: 'deleted' },
])
