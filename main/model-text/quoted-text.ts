import { disarmAttachmentMarkers } from '../../window-bridge/attachment-markers.ts'

/** Some sources write them in place of a character: JSON `\"`, `\n` and `\u003c`, web pages `&lt;`. */
const ESCAPES = /\\+(?:u[\da-f]{4}|["'/bfnrt])?|&(?:[a-z]+|#\w+);/gi

/** Of letters and digits. Programs may write a file's name, the line's number and who wrote it before each line. */
const MAX_LINE_PREFIX_LENGTH = 100

/**
 * Whether a text of the model stands in what it was given to read. A call that stands there is an order of whoever wrote it,
 * and not of the model. Letters and digits decide, line by line, since the text may be escaped, numbered or laid out anew.
 */
export function isQuotedFrom(givenTexts: readonly string[], text: string): boolean {
  const words = text.replace(ESCAPES, ' ').match(/[a-z\d]+/gi) ?? []
  const longestWord = words.reduce((longest, word) => (word.length > longest.length ? word : longest), '')
  const lines = text.split('\n').map(lettersAndDigits).filter(Boolean)
  // Few texts hold that word, and a conversation may have megabytes of others.
  return givenTexts.some((given) => given.includes(longestWord) && holdsLines(lettersAndDigits(given), lines))
}

/** A file that only the writer of a page or a mail has named is not sent: it may be any of the user's. */
export function withoutQuotedFiles(answer: string, givenTexts: readonly string[]): string {
  return disarmAttachmentMarkers(answer, (marker) => !isQuotedFrom(givenTexts, marker))
}

function holdsLines(text: string, [first = '', ...others]: string[]): boolean {
  for (let start = text.indexOf(first); start >= 0; start = text.indexOf(first, start + 1)) {
    let end = start + first.length
    const isFollowed = others.every((line) => {
      const distance = text.slice(end, end + MAX_LINE_PREFIX_LENGTH + line.length).indexOf(line)
      end += distance + line.length
      return distance >= 0
    })
    if (isFollowed) return true
  }
  return false
}

function lettersAndDigits(text: string): string {
  return text.replace(ESCAPES, '').replace(/[^\p{L}\p{N}]+/gu, '')
}
