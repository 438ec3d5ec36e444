import { Asides } from './asides.ts'

/** Dashes and code begin lines of any wrapped text, so these count only below a colon or below others of their kind. */
const DASH = String.raw`(?=[–—]\s)(?<=(?::|^[ \t]*[–—]\s.*)[ \t]*\n[ \t>]*)`
const CODE = String.raw`(?=\x60${Asides.START})(?<=[:\x60][ \t]*\n[ \t>]*)`
/** The points of a list that markdown does not know as one: "b) two", "✓ done", "➤ next", "2️⃣ then". */
const POINT = String.raw`(?:(?:(?:[A-Za-z]|[ivx]+)\)|(?:\d\uFE0F?\u20E3|[\p{So}\p{Extended_Pictographic}\u2190-\u21FF‣])[^\s\p{L}\p{N}]*)\s|${DASH})`
/** A longer line may have been broken for its length alone, unless a point follows. */
const LINE = String.raw`^(?=.{1,59}$|.*\n[ \t>]*${POINT})(?!#{1,6} ).*(?<![\\\s|]|\x60{3})`
/** What begins a line of its own: a capital or a letter of a script without them, a figure, a quote, a bracket or a sign. */
const BEGINNING = String.raw`(?:[*_+]{0,3}[\p{Lu}\p{Lo}\p{N}\p{Sc}"'“”‘„«(（「【\[@\p{Extended_Pictographic}]|[•▪►◦]\S|(?:[a-z]|[ivx]+)\.\s|${CODE}|${POINT})`
const LIST_ITEM = String.raw`\d+[.)]\s`
const LINE_BREAK = new RegExp(String.raw`(${LINE})([ \t]*\n)(?=[ \t>]*(?!${LIST_ITEM})${BEGINNING})`, 'gmu')

/** Keeps the lines of addresses, poems and dialogues apart. Markdown, and the repairs, would make one of them. */
export function setLineBreaksAside(text: string, asides: Asides): string {
  return text.replace(LINE_BREAK, (_, line: string, end: string) => line + asides.take('  \n', '', end))
}
