/** In what a text file is written that comes from anywhere. */

const MARKS: [encoding: string, mark: number[]][] = [
  ['utf-8', [0xef, 0xbb, 0xbf]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
]
/** By the user's language, as browsers take old pages. Excel still saves its lists so. */
const OLDER_ENCODINGS: Record<string, string> = {
  ja: 'shift_jis',
  ko: 'euc-kr',
  zh: 'gb18030',
  ru: 'windows-1251',
  uk: 'windows-1251',
  pl: 'windows-1250',
  cs: 'windows-1250',
  hu: 'windows-1250',
  el: 'windows-1253',
  tr: 'windows-1254',
}
/** Enough to tell encodings apart. */
const SAMPLE_BYTES = 16_384

/** UTF-8 unless a byte order mark or the characters say otherwise. Undefined while there are only plain ones, which all share. */
export function encodingOf(bytes: Uint8Array, locale?: string): string | undefined {
  const marked = MARKS.find(([, mark]) => mark.every((byte, index) => bytes[index] === byte))
  if (marked) return marked[0]
  const first = countPlainBytes(bytes)
  if (first === bytes.length) return undefined
  const sample = bytes.subarray(first, first + SAMPLE_BYTES)
  const { damaged, readable } = countCharacters(sample, 'utf-8')
  if (damaged <= readable) return 'utf-8' // a single damaged character makes no other encoding of it
  const language = (locale ?? Intl.DateTimeFormat().resolvedOptions().locale).slice(0, 2)
  const own = OLDER_ENCODINGS[language]
  return own && countCharacters(sample, own).damaged === 0 ? own : 'windows-1252'
}

/** Before the first character of which encodings think differently. */
export function countPlainBytes(bytes: Uint8Array): number {
  let count = 0
  while (count < bytes.length && bytes[count]! < 128) count++ // `findIndex` takes several times as long, and files can be large
  return count
}

/** Of those that are not plain. The last one may be cut, but a part of one alone is none. */
function countCharacters(bytes: Uint8Array, encoding: string) {
  const characters = new TextDecoder(encoding).decode(bytes, { stream: true }).match(/[^\0-\x7f]/gu) ?? ['\ufffd']
  const damaged = characters.filter((character) => character === '\ufffd').length
  return { damaged, readable: characters.length - damaged }
}
