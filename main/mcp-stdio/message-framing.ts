/**
 * How MCP messages lie in a stream of bytes: each on a line of its own, or each after a `Content-Length` header. The client
 * decides with the first thing it sends, and is answered in the same way.
 */
import { ByteLines } from '../byte-lines.ts'

export class MessageFraming {
  #framing: LineFraming | HeaderFraming | undefined

  /** The texts of the messages that end in these bytes. */
  read(bytes: Buffer): string[] {
    this.#framing ??= chooseFraming(bytes)
    return this.#framing?.read(bytes) ?? []
  }

  /** What the end of the input leaves of a message, if that may be all of it. */
  readRest(): string {
    return this.#framing?.readRest() ?? ''
  }

  /** There is nothing to write before the first message has come. */
  write(text: string): string {
    return this.#framing!.write(text)
  }
}

function chooseFraming(bytes: Buffer) {
  const first = bytes.find((byte) => byte > 0x20) // the first that is no white space
  if (first === undefined) return undefined
  return '{['.includes(String.fromCharCode(first)) ? new LineFraming() : new HeaderFraming()
}

class LineFraming {
  readonly #lines = new ByteLines()

  read(bytes: Buffer) {
    return this.#lines.add(bytes)
  }

  readRest() {
    return this.#lines.takeRest()
  }

  write(text: string) {
    return `${text}\n`
  }
}

const HEADER_END = '\r\n\r\n'

class HeaderFraming {
  #pieces: Buffer[] = []
  #length = 0
  /** With fewer bytes than this there is no whole message yet. */
  #awaitedLength = 0

  read(bytes: Buffer) {
    this.#pieces.push(bytes)
    this.#length += bytes.length
    if (this.#length < this.#awaitedLength) return []

    const messages: string[] = []
    let rest = Buffer.concat(this.#pieces)
    this.#awaitedLength = 0
    for (let headerEnd = rest.indexOf(HEADER_END); headerEnd !== -1; headerEnd = rest.indexOf(HEADER_END)) {
      const start = headerEnd + HEADER_END.length
      const length = /^content-length: *(\d+)/im.exec(rest.toString('latin1', 0, headerEnd))?.[1]
      const end = start + Number(length ?? 0)
      if (end > rest.length) {
        this.#awaitedLength = end
        break
      }
      if (length) messages.push(rest.toString('utf8', start, end))
      rest = rest.subarray(end)
    }
    this.#pieces = [rest]
    this.#length = rest.length
    return messages
  }

  readRest() {
    return ''
  }

  write(text: string) {
    return `Content-Length: ${Buffer.byteLength(text)}${HEADER_END}${text}`
  }
}
