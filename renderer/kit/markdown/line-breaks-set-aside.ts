import type { Asides } from './asides.ts'

/** A longer line may have been broken for its length alone. */
const SHORT_LINE = String.raw`^(?=.{1,59}$)(?!#{1,6} ).*(?<![\\\s|]|\x60{3})`
/** What begins a line of its own: a capital or a letter of a script without them, a figure, a quote, a bracket or a picture. */
const BEGINNING = String.raw`[*_+]{0,3}[\p{Lu}\p{Lo}\d"'“”‘„«(\[\p{Extended_Pictographic}]`
const LIST_ITEM = String.raw`\d+[.)]\s`
const LINE_BREAK = new RegExp(String.raw`(${SHORT_LINE})([ \t]*\n)(?=[ \t>]*(?!${LIST_ITEM})${BEGINNING})`, 'gmu')

/** Keeps the lines of addresses, poems and dialogues apart. Markdown, and the repairs, would make one of them. */
export function setLineBreaksAside(text: string, asides: Asides): string {
  return text.replace(LINE_BREAK, (_, line: string, end: string) => line + asides.take('  \n', '', end))
}
