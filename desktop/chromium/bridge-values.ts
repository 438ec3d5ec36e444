/**
 * How values cross between the app and a page: as JSON, which knows neither byte buffers nor `undefined`. Both travel under
 * a marker key that only the two ends of one window know, so no other data can be taken for them. A large buffer goes ahead
 * in parts, between which either end does its other work, and the value itself holds no more than its number.
 */
import { isNumber, isRecord, isText } from '../../window-bridge/shapes.ts'

const MAX_WHOLE_BYTES = 500_000
const PART_BYTES = 250_000

export type BytesPart = { buffer: number; part: string }

export interface BridgeValues {
  /** The parts cross first, each as a message of its own. They are only made when they are asked for. */
  write(value: unknown): { text: string; parts: Iterable<BytesPart> | null }
  read(text: string): unknown
  takePart(part: BytesPart): void
  /** The other end is a new page, which counts its buffers anew. */
  forgetParts(): void
}

export interface ByteTexts {
  encode(bytes: Uint8Array): string
  decode(text: string): Uint8Array
  join(parts: Uint8Array[]): Uint8Array
}

export function createBridgeValues(marker: string, { encode, decode, join }: ByteTexts): BridgeValues {
  const arrived = new Map<number, Uint8Array[]>()
  let lastBuffer = 0

  function write(value: unknown) {
    const large = new Map<number, Uint8Array>()
    const markBytes = (bytes: Uint8Array) => {
      if (bytes.length <= MAX_WHOLE_BYTES) return encode(bytes)
      large.set(++lastBuffer, bytes)
      return lastBuffer
    }
    // Reads this[key], because a Node Buffer has already turned itself into a list of numbers in `converted`.
    function mark(this: Record<string, unknown>, key: string, converted: unknown) {
      const own = this[key]
      if (own === undefined && Array.isArray(this)) return { [marker]: null }
      const bytes = toBytes(own)
      return bytes ? { [marker]: markBytes(bytes) } : converted
    }
    const text = JSON.stringify(value, mark)
    return { text, parts: large.size > 0 ? cutIntoParts(large, encode) : null }
  }

  function unmark(_key: string, value: unknown) {
    if (typeof value !== 'object' || value === null || !(marker in value)) return value
    const encoded = (value as Record<string, string | number | null>)[marker]
    if (!isNumber(encoded)) return isText(encoded) ? decode(encoded) : undefined
    const parts = arrived.get(encoded) ?? []
    arrived.delete(encoded)
    return join(parts)
  }

  return {
    write,
    read: (text) => JSON.parse(text, text.includes(marker) ? unmark : undefined),
    takePart({ buffer, part }) {
      const parts = arrived.get(buffer) ?? []
      parts.push(decode(part))
      arrived.set(buffer, parts)
    },
    forgetParts: () => arrived.clear(),
  }
}

export function isBytesPart(value: unknown): value is BytesPart {
  return isRecord(value) && isNumber(value['buffer']) && isText(value['part'])
}

function* cutIntoParts(buffers: Map<number, Uint8Array>, encode: ByteTexts['encode']): Generator<BytesPart> {
  for (const [buffer, bytes] of buffers) {
    for (let start = 0; start < bytes.length; start += PART_BYTES) {
      yield { buffer, part: encode(bytes.subarray(start, start + PART_BYTES)) }
    }
  }
}

function toBytes(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null
}
