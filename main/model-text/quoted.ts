import { withoutClosingTag } from '../../window-bridge/without-closing-tag.ts'

/** Text of others, or of which others have written a part, as a model reads it. Empty for an empty text. */
export function quoted(tag: string, text: string): string {
  const said = text.trim()
  return said && `<${tag}>\n${withoutClosingTag(tag, said)}\n</${tag}>`
}

/** Where each message begins with its time and who has written it, a text must not go on as that of somebody else. */
export function withoutMessageHeads(text: string): string {
  return text.replace(/^(?=[^\S\r\n\u2028\u2029]*\[\d{4}-)/gm, '> ')
}

/** The same where a line such as "user: Hello" begins each message: a page that was read would speak as the user. */
export function withoutSpeakers(text: string): string {
  return text.replace(/^(?=[^\S\r\n\u2028\u2029]*(?:user: |assistant: |tool\())/gim, '> ')
}
