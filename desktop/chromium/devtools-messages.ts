/**
 * How messages of the DevTools protocol cross the pipe to a browser: as CBOR (RFC 8949), in which a text keeps its bytes. In
 * JSON, Chromium writes each quote, line break and letter that is not English as an escape, once in each of its processes.
 * Every record and list stands in an envelope, which tells its length.
 */
const ENVELOPE = [0xd8, 0x18, 0x5a] as const
/** Chromium may leave out the one in the middle. */
const MIN_ENVELOPE_LENGTH = 2
const LENGTH_BYTES = 4
const [RECORD, LIST, END] = [0xbf, 0x9f, 0xff]
const [FALSE, TRUE, NULL, DOUBLE] = [0xf4, 0xf5, 0xf6, 0xfb]
/** What a head begins with in its first three bits; a number or length follows. */
const [POSITIVE, NEGATIVE, UTF_16, UTF_8] = [0, 1, 2, 3]
/** Smaller ones stand in the head itself. */
const [IN_ONE_BYTE, IN_TWO, IN_FOUR] = [24, 25, 26]

export function writeMessage(message: object): Buffer {
  let bytes = Buffer.allocUnsafe(512)
  let end = 0

  /** Answers where to write that many bytes. It may put `bytes` in another place, so it comes first. */
  function take(length: number): number {
    if (end + length > bytes.length) {
      const larger = Buffer.allocUnsafe((end + length) * 2)
      bytes.copy(larger, 0, 0, end)
      bytes = larger
    }
    end += length
    return end - length
  }

  function writeByte(byte: number) {
    const at = take(1)
    bytes[at] = byte
  }

  function writeHead(kind: number, value: number) {
    writeByte((kind << 5) | (value < IN_ONE_BYTE ? value : IN_FOUR))
    if (value < IN_ONE_BYTE) return
    const at = take(4)
    bytes.writeUInt32BE(value, at)
  }

  function write(value: unknown) {
    if (typeof value === 'string') writeText(value)
    else if (typeof value === 'number') writeNumber(value)
    else if (typeof value === 'boolean') writeByte(value ? TRUE : FALSE)
    else if (typeof value === 'object' && value !== null) writeEnvelope(value)
    else writeByte(NULL)
  }

  function writeText(text: string) {
    const length = Buffer.byteLength(text)
    const [kind, encoding, size] =
      length === text.length ? ([UTF_8, 'latin1', length] as const) : ([UTF_16, 'utf16le', text.length * 2] as const)
    writeHead(kind, size)
    const at = take(size)
    bytes.write(text, at, encoding)
  }

  function writeNumber(value: number) {
    if (value !== Math.trunc(value) || Math.abs(value) >= 2 ** 31) {
      writeByte(DOUBLE)
      const at = take(8)
      bytes.writeDoubleBE(value, at)
    } else if (value < 0) writeHead(NEGATIVE, -1 - value)
    else writeHead(POSITIVE, value)
  }

  function writeEnvelope(value: object) {
    for (const byte of ENVELOPE) writeByte(byte)
    const lengthAt = take(LENGTH_BYTES)
    if (Array.isArray(value)) {
      writeByte(LIST)
      for (const item of value) write(item)
    } else {
      writeByte(RECORD)
      for (const [name, field] of Object.entries(value)) {
        if (field === undefined) continue
        writeText(name)
        write(field)
      }
    }
    writeByte(END)
    bytes.writeUInt32BE(end - lengthAt - LENGTH_BYTES, lengthAt)
  }

  write(message)
  return bytes.subarray(0, end)
}

/** Of the message that begins here; null while too little of it has come to tell. */
export function lengthOfMessage(start: Buffer): number | null {
  if (start.length < ENVELOPE.length + LENGTH_BYTES) return null
  const envelope = lengthOfEnvelope(start, 0)
  return envelope + start.readUInt32BE(envelope - LENGTH_BYTES)
}

function lengthOfEnvelope(bytes: Buffer, at: number): number {
  return (bytes[at + 1] === ENVELOPE[1] ? ENVELOPE.length : MIN_ENVELOPE_LENGTH) + LENGTH_BYTES
}

export function readMessage(bytes: Buffer): object {
  let at = 0

  /** Answers where the bytes begin that it steps over. */
  function skip(length: number): number {
    at += length
    return at - length
  }

  function read(): unknown {
    if (bytes[at] === ENVELOPE[0]) skip(lengthOfEnvelope(bytes, at))
    const head = bytes[skip(1)]!
    if (head === RECORD) return readRecord()
    if (head === LIST) return readList()
    if (head === TRUE || head === FALSE) return head === TRUE
    if (head === NULL) return null
    if (head === DOUBLE) return bytes.readDoubleBE(skip(8))
    const value = readNumber(head)
    switch (head >> 5) {
      case POSITIVE:
        return value
      case NEGATIVE:
        return -1 - value
      case UTF_8:
        return bytes.toString('utf8', skip(value), at)
      case UTF_16:
        return bytes.toString('utf16le', skip(value), at)
      default: // the mark of bytes, which the protocol describes as base64
        return bytes.toString('base64', skip(readNumber(bytes[skip(1)]!)), at)
    }
  }

  function readNumber(head: number): number {
    const short = head & 0b11111
    if (short < IN_ONE_BYTE) return short
    if (short === IN_ONE_BYTE) return bytes[skip(1)]!
    return short === IN_TWO ? bytes.readUInt16BE(skip(2)) : bytes.readUInt32BE(skip(4))
  }

  function readRecord(): object {
    const fields: [string, unknown][] = []
    while (bytes[at] !== END) fields.push([read() as string, read()])
    skip(1)
    return Object.fromEntries(fields) // a field of a web page may have any name, "__proto__" too
  }

  function readList(): unknown[] {
    const items: unknown[] = []
    while (bytes[at] !== END) items.push(read())
    skip(1)
    return items
  }

  return read() as object
}
