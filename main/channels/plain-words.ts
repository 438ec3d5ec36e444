/** How the words of a channel's messages are found, in whatever language they are written. */

/** Matches any of the words and phrases of a list, each as a whole. `\b` would take an accented letter for the end of one. */
export function wholeWords(list: string): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}_])(?:${list.split(', ').join('|')})(?![\\p{L}\\p{N}_])`, 'u')
}

/** Whether something of the second kind follows somewhere after something of the first. */
export function isFollowedBy(text: string, first: RegExp, second: RegExp): boolean {
  const found = first.exec(text)
  return found !== null && second.test(text.slice(found.index + found[0].length))
}

/**
 * In lower case, with the punctuation of sentences but without apostrophes: "Let's ask @Anna!" gives "lets ask @anna!". Many
 * scripts write vowels as marks, which tell one name from another. Those of an emoji go with it.
 */
export function toPlainWords(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}_@?!.:;,'’ -]+\p{M}*/gu, ' ')
    .replace(/['’]/g, '')
    .replace(/ {2,}/g, ' ')
    .trim()
}
