import type { Message } from '@earendil-works/pi-ai'
import { oneLine } from '../../../../../window-bridge/one-line.ts'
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
  // In one line, or what a page says in the next one could pass for the user's words.
  return copyOf(`${message.role}: ${oneLine(cutText(textsOf(message).join(' '), length))}`)
}

/** A piece that is cut out of a text keeps all of it in memory. */
function copyOf(text: string): string {
  return Buffer.from(text, 'utf16le').toString('utf16le')
}
