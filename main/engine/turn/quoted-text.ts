import type { MainChatMessage } from '../main-chat-session.ts'

/** Some sources write them in place of a character: JSON `\"`, `\n` and `\u003c`, web pages `&lt;`. */
const ESCAPES = /\\+(?:u[\da-f]{4}|["'/bfnrt])?|&(?:[a-z]+|#\w+);/gi

/**
 * Whether a text of the model stands in what it was given to read. A call that stands there is an order of whoever wrote it,
 * and not of the model. Letters and digits decide, since the text may be escaped or laid out anew.
 */
export function isQuotedFrom(givenTexts: readonly string[], text: string): boolean {
  const words = text.replace(ESCAPES, ' ').match(/[a-z\d]+/gi) ?? []
  const longestWord = words.reduce((longest, word) => (word.length > longest.length ? word : longest), '')
  const sought = lettersAndDigits(text)
  // Few texts hold that word, and a conversation may have megabytes of others.
  return givenTexts.some((given) => given.includes(longestWord) && lettersAndDigits(given).includes(sought))
}

function lettersAndDigits(text: string): string {
  return text.replace(ESCAPES, '').replace(/[^\p{L}\p{N}]+/gu, '')
}

/** Not what the model has said itself. */
export function textsGivenIn(messages: readonly MainChatMessage[]): string[] {
  return messages.flatMap(({ role, content, documentAttachments = [] }) =>
    role === 'assistant' ? [] : [content ?? '', ...documentAttachments.map(({ extractedText }) => extractedText ?? '')],
  )
}
