/** Keeps what is sent within what a model can take: otherwise a few long results would end all runs until the app is restarted. */
import type { Message } from '@earendil-works/pi-ai'
import { cutText } from '../../../../cut-text.ts'

/** Of a token; the other half of the room is for the instructions, the tools and the answer. */
const CHARACTERS = 1.5
const SHOWN_OF_LONG = 400
/** What a picture takes, as if it were text. */
const PICTURE_SIZE = 2_500
const LEFT_OUT = '[...left out to make room]'
const UNREADABLE = '[a picture that you cannot read]'
const TOO_LONG = /\b413\b|(?<!took )too (long|large)|context.{0,20}(length|window|size)/i
const UNREADABLE_PICTURE = /^415\b/
const MIN_SHARE = 1 / 16

export class MessageRoom {
  #share = 1
  #sent: Message[] = []
  /** Those with pictures that a model has refused. */
  readonly #unreadable = new WeakSet<Message>()

  /** Answers whether it is worth asking the model again: what it has refused is left out from now on. */
  makeRoom(error: string): boolean {
    if (UNREADABLE_PICTURE.test(error)) {
      const refused = this.#sent.filter((message) => hasPicture(message) && !this.#unreadable.has(message))
      for (const message of refused) this.#unreadable.add(message)
      return refused.length > 0
    }
    if (!TOO_LONG.test(error)) return false
    // Where even the least is too much, it lies at something else, such as a long prompt. Others are not to suffer for that.
    this.#share = this.#share > MIN_SHARE ? this.#share / 2 : 1
    return this.#share < 1
  }

  /** The newest messages stay whole, and so does the latest prompt. */
  fit(given: Message[], contextWindow: number): Message[] {
    this.#sent = given
    const messages = given.map((message) => (this.#unreadable.has(message) ? withoutPictures(message) : message))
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

function hasPicture({ content }: Message): boolean {
  return typeof content !== 'string' && content.some(({ type }) => type === 'image')
}

function withoutPictures(message: Message): Message {
  if (typeof message.content === 'string') return message
  const content = message.content.map((block) => (block.type === 'image' ? { type: 'text', text: UNREADABLE } : block))
  return { ...message, content } as Message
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
