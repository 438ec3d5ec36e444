/**
 * How values cross between the app and a page: as JSON, which knows neither byte buffers nor `undefined`. Both travel under
 * a marker key that only the two ends of one window know, so no other data can be taken for them. A large buffer goes ahead
 * in parts, between which either end does its other work, and the value itself holds no more than its number. So does a long
 * text on its way to a page, such as a film that a tool has made.
 */
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'

const MAX_WHOLE_LENGTH = 500_000
const PART_LENGTH = 250_000

export type BytesPart = { buffer: number; part: string }
export type TextPart = { text: number; part: string }

export type WrittenValue = {
  text: string
  /** These cross first, each as a message of its own. They are only made when they are asked for. */
  bytesParts: Iterable<BytesPart> | null
  textParts: Iterable<TextPart> | null
}

export interface BridgeValues {
  write(value: unknown): WrittenValue
  read(text: string): unknown
  takePart(part: BytesPart | TextPart): void
  /** The other end is a new page, which counts its parts anew. */
  forgetParts(): void
}

export interface ByteTexts {
  encode(bytes: Uint8Array): string
  decode(text: string): Uint8Array
  join(parts: Uint8Array[]): Uint8Array
  cutsLongTexts?: boolean
}

export function createBridgeValues(marker: string, options: ByteTexts): BridgeValues {
  const { encode, decode, join, cutsLongTexts = false } = options
  const arrived = new Map<number, (Uint8Array | string)[]>()
  let lastNumber = 0

  function write(value: unknown) {
    const buffers = new Map<number, Uint8Array>()
    const texts = new Map<number, string>()
    const markBytes = (bytes: Uint8Array) => {
      if (bytes.length <= MAX_WHOLE_LENGTH) return encode(bytes)
      buffers.set(++lastNumber, bytes)
      return lastNumber
    }
    const markText = (text: string) => {
      texts.set(++lastNumber, text)
      return { [marker]: lastNumber }
    }
    // Reads this[key], because a Node Buffer has already turned itself into a list of numbers in `converted`.
    function mark(this: Record<string, unknown>, key: string, converted: unknown) {
      const own = this[key]
      if (own === undefined && Array.isArray(this)) return { [marker]: null }
      if (cutsLongTexts && isText(converted) && converted.length > MAX_WHOLE_LENGTH) return markText(converted)
      const bytes = toBytes(own)
      return bytes ? { [marker]: markBytes(bytes) } : converted
    }
    const text = JSON.stringify(value, mark)
    return {
      text,
      bytesParts: buffers.size > 0 ? cutBuffers(buffers, encode) : null,
      textParts: texts.size > 0 ? cutTexts(texts) : null,
    }
  }

  function unmark(_key: string, value: unknown) {
    if (typeof value !== 'object' || value === null || !(marker in value)) return value
    const encoded = (value as Record<string, string | number | null>)[marker]
    if (!isNumber(encoded)) return isText(encoded) ? decode(encoded) : undefined
    const parts = arrived.get(encoded) ?? []
    arrived.delete(encoded)
    return parts.every(isText) ? parts.join('') : join(parts as Uint8Array[])
  }

  return {
    write,
    read: (text) => JSON.parse(text, text.includes(marker) ? unmark : undefined),
    takePart(taken) {
      const [number, part] = 'text' in taken ? [taken.text, taken.part] : [taken.buffer, decode(taken.part)]
      const parts = arrived.get(number) ?? []
      parts.push(part)
      arrived.set(number, parts)
    },
    forgetParts: () => arrived.clear(),
  }
}

export function isBytesPart(value: unknown): value is BytesPart {
  return isRecord(value) && isNumber(value['buffer']) && isText(value['part'])
}

function* cutBuffers(buffers: Map<number, Uint8Array>, encode: ByteTexts['encode']): Generator<BytesPart> {
  for (const [buffer, bytes] of buffers) {
    for (let start = 0; start < bytes.length; start += PART_LENGTH) {
      yield { buffer, part: encode(bytes.subarray(start, start + PART_LENGTH)) }
    }
  }
}

function* cutTexts(texts: Map<number, string>): Generator<TextPart> {
  for (const [text, whole] of texts) {
    for (let start = 0; start < whole.length; start += PART_LENGTH) {
      yield { text, part: whole.slice(start, start + PART_LENGTH) }
    }
  }
}

function toBytes(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null
}
