/** Keeps what is sent within what a model can take: otherwise a few long results would end all runs until the app is restarted. */
import type { Message } from '@earendil-works/pi-ai'
import { cutText } from '../../../../cut-text.ts'

/** Of a token; the other half of the room is for the instructions, the tools and the answer. */
const CHARACTERS = 1.5
const SHOWN_OF_LONG = 400
/** What a picture takes, as if it were text. */
const PICTURE_SIZE = 2_500
const LEFT_OUT = '[...left out to make room]'
const TOO_LONG = /\b413\b|(?<!took )too (long|large)|context.{0,20}(length|window|size)/i

export class MessageRoom {
  #share = 1

  /** The next request will be half as long when this one was refused for its length. */
  noteFailure(error: string): void {
    if (TOO_LONG.test(error)) this.#share /= 2
  }

  /** The newest messages stay whole, and so does the latest prompt. */
  fit(messages: Message[], contextWindow: number): Message[] {
    const prompt = messages.findLastIndex(({ role }) => role === 'user')
    let room = contextWindow * CHARACTERS * this.#share
    return messages
      .toReversed()
      .map((message, age) => {
        const size = sizeOf(message)
        room -= size
        return room >= 0 || size <= SHOWN_OF_LONG || messages.length - 1 - age === prompt ? message : shorten(message)
      })
      .reverse()
  }
}

function sizeOf({ content }: Message): number {
  if (typeof content === 'string') return content.length
  return content.reduce((sum, block) => {
    if (block.type === 'text') return sum + block.text.length
    if (block.type === 'image') return sum + PICTURE_SIZE
    return block.type === 'toolCall' ? sum + JSON.stringify(block.arguments).length : sum
  }, 0)
}

function shorten(message: Message): Message {
  const { content } = message
  if (typeof content === 'string') return { ...message, content: shortenText(content) } as Message
  const blocks = content.map((block) => {
    if (block.type === 'text') return { ...block, text: shortenText(block.text) }
    if (block.type === 'image') return { type: 'text', text: LEFT_OUT }
    const isLong = block.type === 'toolCall' && JSON.stringify(block.arguments).length > SHOWN_OF_LONG
    return isLong ? { ...block, arguments: {} } : block
  })
  return { ...message, content: blocks } as Message
}

function shortenText(text: string): string {
  return text.length > SHOWN_OF_LONG ? `${cutText(text, SHOWN_OF_LONG)}${LEFT_OUT}` : text
}
