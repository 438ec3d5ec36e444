/** How a browser speaks with programs: the length in four bytes, and then JSON. */
import type { Readable, Writable } from 'node:stream'
import { errorMessage } from '../../../window-bridge/result.ts'

export function writeChromeMessage(output: Writable, message: unknown): void {
  const payload = Buffer.from(JSON.stringify(message))
  const length = Buffer.alloc(4)
  // Counts bytes and not characters: {"a":"é"} has 9 characters but 10 bytes in UTF-8, so 10 is
  // written, lowest byte first.
  length.writeUInt32LE(payload.length)
  output.write(Buffer.concat([length, payload]))
}

export class NativeMessageReader {
  readonly #messages: AsyncGenerator<unknown>

  constructor(input: Readable, refuse: (error: string) => void) {
    this.#messages = readMessages(input, refuse)
  }

  /** null when the browser has gone. */
  async read(): Promise<unknown> {
    const { done, value } = await this.#messages.next()
    return done ? null : value
  }
}

async function* readMessages(input: Readable, refuse: (error: string) => void): AsyncGenerator<unknown> {
  // Bytes that have come but do not yet make a whole message; a chunk may end in the middle of one
  // or hold several.
  let unread = Buffer.alloc(0)
  for await (const chunk of input) {
    unread = Buffer.concat([unread, chunk])
    // The first test must come first, since reading the length from fewer than four bytes throws.
    // With a length of 5, nothing is cut off until 9 bytes are there.
    while (unread.length >= 4 && unread.length >= 4 + unread.readUInt32LE()) {
      const payload = unread.subarray(4, 4 + unread.readUInt32LE())
      unread = unread.subarray(4 + payload.length)
      let message: unknown
      try {
        message = JSON.parse(payload.toString())
      } catch (error) {
        refuse(`Invalid JSON: ${errorMessage(error)}`)
        // The broken message has already been cut off above, so the loop goes on with the next
        // one.
        continue
      }
      yield message
    }
  }
}
