import type { Message } from '@earendil-works/pi-ai'
import { cutText } from '../../../../cut-text.ts'

/** The text blocks of a message that say something. */
export function textsOf({ content }: Pick<Message, 'content'>): string[] {
  const texts =
    typeof content === 'string' ? [content] : content.map((block) => (block.type === 'text' ? block.text : ''))
  return texts.filter((text) => text.trim())
}

/** How a message begins, and who it is from. null for one without content. */
export function quoteMessage(message: Message, length: number): string | null {
  if (message.content.length === 0) return null
  return `${message.role}: ${cutText(textsOf(message).join(' '), length)}`
}
