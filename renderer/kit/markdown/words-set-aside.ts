import { Asides } from './asides.ts'

const ADDRESS_END = String.raw`[^\s<>"'\x60|\])]+(?<![.,;:!?*_~])`

const WIDE_MARKS = '，。；：！？、（）「」『』【】《》“”‘’…'
/** Markdown would take the rest of the sentence for a part of the address. Thousands of addresses may stand in a row. */
const ADDRESS_IN_TEXT = new RegExp(`(?<!<)https?://[^\\s<>"'\`|\\])${WIDE_MARKS}]{1,2000}(?=[${WIDE_MARKS}])`, 'g')

/** Markdown takes a link to such a file for text, and most paths on a Mac have a blank. */
const FILE_WITH_BLANK =
  /(?<=\]\()(?!https?:)[^\s()<>"]+ [^()<>"\n]*(?:\([^()<>"\n]*\)[^()<>"\n]*)*(?<=\.[a-z]\w{1,4})(?=\))/gi

/** A repair may put a space before or after these, but not inside. */
const WORDS = anyOf(
  String.raw`(?<![a-z\d+.-])[a-z][a-z\d+.-]{1,20}://${ADDRESS_END}`,
  String.raw`(?<![\w.+-])[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)+(?::${ADDRESS_END})?`,
  String.raw`(?<![\w.$])(?:[\w$]+\.)+(?:[A-Z][A-Z\d]*_[A-Z\d_]+|(?<=\benv\.)[A-Z]{2,})\b`, // settings of programs
  // Names of files, hosts and functions: no sentence begins with a small letter.
  String.raw`(?<![\w~@$./\\-])[\w~@$./\\-]*\w(?:\.[a-z\d_$][\w$-]*)+(?::\d+)*(?:/${ADDRESS_END})?`,
  String.raw`(?<![\w:])(?:[\dA-Fa-f]{0,4}:){2,7}[\dA-Fa-f]{1,4}\b(?:\.\d+)*`, // addresses of devices
  String.raw`(?<!\d)\d+(?:(?:[.:,]|\.{2,3})\d+)+(?:-[\w.]*\w)?|\blocalhost:\d+(?:/${ADDRESS_END})?`, // figures, times, versions, ports
  String.raw`(?<=[a-z][ \t]?)\d+(?=\.[ \t])|(?<=\([^()\n]{0,99})\d+(?=\))`, // figures that number no list
  String.raw`(?<!\w)(?:[A-Za-z]\.)+[A-Za-z](?!\w)|\bPh\.D\b|(?<![^\sA-Z[(*])\.[A-Z]{2,}\b`, // initials, ASP.NET
  String.raw`\bTL;DR\b|\b\w+(?:::\w+)+|\b\w+(?:\.\w+)+(?=\()|\b[A-Z]\w*\.[A-Z][A-Z_]+\b|\b[A-Z]\w*(?:\.[A-Z]\w*){2,}`, // names in programs
)

const GREETING = 'Hi|Hello|Hey|Dear|Hallo|Liebe[rs]?|Sehr geehrte[rs]?|Guten'

/** No space may come before or after these. */
const FIXED = anyOf(
  String.raw`\[(?:tarvio-attach|TARVIO_MENTIONS):[^\]]{0,4000}\]|\[![A-Za-z]+\]|&#?\w{2,8};`, // markers, also those of notes and characters
  String.raw`(?<![\w*])\*\*\p{L}\*\*(?=\p{Ll})`, // the letters that make a short word of several
  String.raw`(?<=\w)\?(?=\w+=)`, // what is asked of a page
  String.raw`(?<=\]\()[^()\n]+(?:\([^()\n]*\)[^()\n]*)*(?=\))`, // targets of links
  String.raw`(?<=\S)(?: {2,}|\\)\n(?![ \t]*(?:[-*+•·▪►◦]\s|\d+[.)]\s|[#>|\n]|\x60{3}))`, // the end of a line of verse
  String.raw`(?<=(?:^|\n)(?:[^*\n]|(?<!\*)\*(?!\*)){1,200} )\*\*(?= (?:[^*\n]|(?<!\*)\*(?!\*))+(?:\n|$))`, // an operator in programs
  String.raw`(?<=\S[ \t])\*(?=[ \t])|(?<=(?:^|\n)(?:[^*\n]|(?<=\w)\*(?=\s)){1,200}\w)\*(?![*\w])`, // a star that marks no emphasis
  String.raw`(?<=\n\n)[ \t]{2,}(?!\s|[-*+•·▪►◦]\s|\d+[.)]\s|[#>|]|\x60{3})`, // indentation: the text belongs to a list item
)

/** "2*3*4" and "x*y*z" have no emphasis, nor has "2**3". */
const PRODUCT = /(?<=\d|(?<!\w)\w)\*(?=\d|\w(?!\w))|(?<=(?<!\w)\d{1,3})\*\*(?=\d{1,3}(?![\w*]))/g

/** What follows here would be taken for the rest of the sentence before it. */
const BOUNDARIES = anyOf(
  String.raw`(?<=[.!?:])(?=["'](?:[\s.,;:!?)\]*_]|$))`, // a quote that closes
  String.raw`(?<=\n\n)(?=[*_]{1,3}[^\s*_]|!\[|["'][^\s"']|\((?:\w|[ivx]+)\)\s|(?:[a-z]|[ivx]+)[.)]\s)`, // also "(a)" and "a)", which number it
  String.raw`(?<=[.!?:…"”’»)\]*_][ \t]*\n\n)(?=[(–—-][^\s"'()–—-])`, // also a dash, with which somebody speaks
  String.raw`(?<=\|)(?=[ \t]*\n\n\|.*\|[ \t]*\n\|[ \t]*:?-)`, // another table
  String.raw`(?<=,)(?=\n\n\p{Lu})|(?<=(?:^|\n\n)(?:${GREETING}) [^\n]{0,60},(?:\n\n)?)(?=\n\n|\p{Ll})`, // letters
)

/** In "node:20", and before a word that was set aside, as in "C:\\Users". */
const TIGHT_COLON = new RegExp(`(?<=\\S):(?=0${Asides.START}|\\d)`, 'g')

function anyOf(...patterns: string[]): RegExp {
  return new RegExp(patterns.join('|'), 'gu')
}

/** Sets aside what the repairs would take for run-on sentences. */
export function setWordsAside(text: string, asides: Asides): string {
  return text
    .replace(FILE_WITH_BLANK, (path) => asides.take(`<${path}>`, '', path))
    .replace(FIXED, (part) => asides.take(part))
    .replace(ADDRESS_IN_TEXT, (address) => asides.take(`<${address}>`, '0', address))
    .replace(BOUNDARIES, () => asides.take(''))
    .replace(WORDS, (word) => asides.take(word, '0'))
    .replace(TIGHT_COLON, (colon) => asides.take(colon))
    .replace(PRODUCT, (stars) => asides.take(stars.replaceAll('*', '\\*'), '', stars))
}
