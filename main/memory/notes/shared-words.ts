/** Tells which notes speak of the same as a message, by the words that both hold. */

/** The longest ones say most about a message. */
const MAX_WORDS_ASKED = 30
/** A word that more notes than this hold says nothing, nor one that more than a tenth of them hold. */
const COMMON_FROM_NOTES = 3
const COMMON_FROM_SHARE = 0.1
/** The beginning of a longer text tells what it is about. Some scripts take a second for a million characters. */
const MAX_CHARACTERS_READ = 100_000

/** What is kept of a note's text to tell which words it holds: a hash of each, once. */
export type WordTrace = Int32Array

/** `text` is in lower case, as all texts here. */
export function traceWords(text: string): WordTrace {
  const hashes = new Int32Array(Math.min(text.length, MAX_CHARACTERS_READ))
  let count = 0
  forEachWord(text, (start, end) => {
    hashes[count++] = hashOf(text, start, end)
  })
  const sorted = hashes.subarray(0, count).sort()
  return sorted.filter((hash, place) => hash !== sorted[place - 1])
}

export type SharedWords<Note> = {
  note: Note
  /** The rarest first. */
  words: string[]
  score: number
}

/** The notes that share so many telling words with the message, or its only ones, in their order. */
export function findSharedWords<Note extends { words: WordTrace }>(
  message: string,
  notes: Note[],
  wordsShared: number,
): SharedWords<Note>[] {
  const common = Math.max(COMMON_FROM_NOTES, notes.length * COMMON_FROM_SHARE)
  const telling = wordsOf(message)
    .map((word) => ({ word, holders: holdersOf(word, notes) }))
    .filter(({ holders }) => holders.length <= common)
    .sort((a, b) => a.holders.length - b.holders.length)

  const found = new Map<Note, SharedWords<Note>>()
  for (const { word, holders } of telling) {
    const weight = Math.log(1 + notes.length / holders.length)
    for (const note of holders) {
      const { words, score } = found.get(note) ?? { words: [], score: 0 }
      found.set(note, { note, words: [...words, word], score: score + weight })
    }
  }
  const least = Math.min(wordsShared, telling.length)
  return [...found.values()].filter(({ words }) => words.length >= least)
}

function holdersOf<Note extends { words: WordTrace }>(word: string, notes: Note[]): Note[] {
  const hash = hashOf(word, 0, word.length)
  return notes.filter(({ words }) => words.includes(hash))
}

function wordsOf(text: string): string[] {
  const words = new Set<string>()
  forEachWord(text, (start, end) => words.add(text.slice(start, end)))
  return [...words].sort((a, b) => b.length - a.length).slice(0, MAX_WORDS_ASKED)
}

/** The words that no note holds, the longest first. */
export function missingWordsOf(message: string, notes: { words: WordTrace }[]): string[] {
  return wordsOf(message).filter((word) => holdersOf(word, notes).length === 0)
}

/** Those of scripts that put no spaces between words. */
export function unspacedWordsOf(text: string): string[] {
  return wordsOf(text).filter((word) => IS_UNSPACED.test(word))
}

const LETTER = 1
const LETTER_OF_UNSPACED_SCRIPT = 2
const IS_LETTER = /[\p{L}\p{M}\p{N}]/u
const IS_UNSPACED = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}\p{scx=Laoo}\p{scx=Khmr}\p{scx=Mymr}]/u

/** For each UTF-16 unit, 0 where it stands between words. Patterns take several times as long to read thousands of notes. */
let kindOfUnit: Uint8Array | undefined
/** Made for the first text that needs it: that takes 40 ms. */
let segmenter: Intl.Segmenter | undefined

function forEachWord(text: string, take: (start: number, end: number) => void) {
  kindOfUnit ??= Uint8Array.from({ length: 0x1_0000 }, (_, unit) => kindOf(String.fromCharCode(unit)))
  const length = Math.min(text.length, MAX_CHARACTERS_READ)
  let start = 0
  let kinds = 0
  for (let end = 0; end <= length; end++) {
    const kind = end < length ? kindOfUnit[text.charCodeAt(end)]! : 0
    if (kind > 0) {
      kinds |= kind
      continue
    }
    if (kinds === LETTER) take(start, end)
    else if (kinds > 0) {
      segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' })
      for (const { segment, index, isWordLike } of segmenter.segment(text.slice(start, end))) {
        if (isWordLike) take(start + index, start + index + segment.length)
      }
    }
    start = end + 1
    kinds = 0
  }
}

function kindOf(character: string): number {
  if (!IS_LETTER.test(character)) return 0
  return IS_UNSPACED.test(character) ? LETTER_OF_UNSPACED_SCRIPT : LETTER
}

function hashOf(text: string, start: number, end: number): number {
  let hash = 0
  for (let index = start; index < end; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return hash
}
