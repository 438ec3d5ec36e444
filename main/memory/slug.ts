import { createHash } from 'node:crypto'

/** The key of a title that holds nothing but punctuation. */
export const UNTITLED = 'untitled'

/** The key for a title. */
export function slugify(text: string): string {
  const title = text.toLowerCase().trim()
  const words = title
    .replace(/[^a-z0-9_\s-]/g, '')
    .replace(/[\s_-]+/g, '-')
    .replace(/^-|-$/g, '')
  return `${words || UNTITLED}${tellingHash(words, title)}`
}

/**
 * Only ASCII letters survive in a key, so a title that loses letters is told apart by a hash behind its words: "Müller" and
 * "Möller", or any two titles in another script, would otherwise get the same key and replace each other.
 */
export function tellingHash(words: string, title: string): string {
  const telling = words ? /[\p{L}--[A-Za-z]]/v : /[^\p{P}\s]/u // where there is no word, an emoji tells titles apart too
  return telling.test(title) ? `-${shortHash(title, 6)}` : ''
}

export function shortHash(text: string, digits: number): string {
  return createHash('sha1').update(text).digest('hex').slice(0, digits)
}
