import type { Asides } from './asides.ts'
import { COMMON_TLDS } from './normalize-llm-output.ts'

const FILE_ENDINGS =
  'astro|avi|bak|bash|bat|bmp|cc|cfg|class|cjs|conf|cpp|cs|css|csv|db|diff|dll|dmg|docx?|env|exe|flac|gif|go|gz|heic|html?|ico|ini|ipynb|jar|java|jpe?g|jsx?|json[cl]?|kts?|lock|log|lua|m4a|md|mdx|mjs|mkv|mov|mp[34]|ogg|pdf|php|plist|png|pptx?|ps1|py|rar|rb|rs|rtf|scss|sh|sql|sqlite|svelte|svg|swift|tar|tex|tiff?|toml|tsv|tsx?|ttf|txt|vue|wasm|wav|webm|webp|woff2?|xlsx?|xml|ya?ml|zip|zsh'
const ADDRESS_END = String.raw`[^\s<>"'\x60|\])]+(?<![.,;:!?*_~])`

const WORDS = anyOf(
  String.raw`(?<![a-z\d+.-])[a-z][a-z\d+.-]{1,20}://${ADDRESS_END}`, // web addresses
  String.raw`(?<![\w.+-])[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)+`, // e-mail addresses
  String.raw`(?<![\w.-])(?:(?:[\w-]+\.)+(?:${COMMON_TLDS})\b|localhost\b)(?::\d+)?(?:/${ADDRESS_END})?`,
  String.raw`(?<![\w~@./\\+-])[\w~@./\\+-]*\w\.(?:${FILE_ENDINGS})(?!\w)(?::\d+)*`, // file names, with their line
  String.raw`(?<!\d)\d+(?:[.:,]\d+)+(?:-[\w.]*\w)?`, // figures, times, versions
  String.raw`(?<=[a-z][ \t])\d+(?=\.[ \t])`, // a figure that ends a sentence numbers no list
  String.raw`(?<!\w)(?:[A-Za-z]\.)+[A-Za-z](?!\w)|\bPh\.D\b`, // initials
  String.raw`\b\w+(?:::\w+)+`, // names in programs
)

/** No space may come before or after these. */
const FIXED = anyOf(
  String.raw`\[(?:tarvio-attach|TARVIO_MENTIONS):[^\]]*\]`,
  String.raw`(?<=\])\([^()\n]*(?:\([^()\n]*\)[^()\n]*)*\)`, // targets of links
  String.raw`(?<=\S) {2,}\n(?=[ \t]*\p{L})`, // the end of a line of verse
  String.raw`(?<=\n\n)[ \t]{2,}(?=\p{L}|[*_]{1,3}[^\s*_])`, // indentation: the text belongs to a list item
)

/** What follows here would be taken for the rest of the sentence before it. */
const BOUNDARIES = anyOf(
  String.raw`(?<=[.!?:])(?=["'](?:[\s.,;:!?)\]*_]|$))`, // a quote that closes
  String.raw`(?<=\n\n)(?=[*_]{1,3}[^\s*_])`,
  String.raw`(?<=[.!?:…"”’)\]*_][ \t]*\n\n)(?=["'(][^\s"'()])`,
)

function anyOf(...patterns: string[]): RegExp {
  return new RegExp(patterns.join('|'), 'gu')
}

/** Sets aside what the repairs would take for run-on sentences. */
export function setWordsAside(text: string, asides: Asides): string {
  return text
    .replace(FIXED, (part) => asides.take(part))
    .replace(BOUNDARIES, () => asides.take(''))
    .replace(WORDS, (word) => asides.take(word, '0'))
}
