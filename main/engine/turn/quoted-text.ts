import type { MainChatMessage } from '../main-chat-session.ts'

/** Some sources write them in place of a character: JSON `\"`, `\n` and `\u003c`, web pages `&lt;`. */
const ESCAPES = /\\+(?:u[\da-f]{4}|["'/bfnrt])?|&(?:[a-z]+|#\w+);/gi

/**
 * Tells whether the model has a text from what it was given to read. A call that stands there is an order of whoever wrote it,
 * and not of the model. Letters and digits decide, since the text may be escaped or laid out anew.
 */
export function createQuoteCheck(givenTexts: () => string[]): (text: string) => boolean {
  let given: string | undefined
  return (text) => {
    given ??= givenTexts().map(lettersAndDigits).join('\n')
    return given.includes(lettersAndDigits(text))
  }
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
