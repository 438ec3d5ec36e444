/**
 * How values cross between the app and a page: as JSON, which knows neither byte buffers nor `undefined`. Both travel under
 * a marker key that only the two ends of one window know, so no other data can be taken for them.
 */
export interface BridgeValues {
  write(value: unknown): string
  read(text: string): unknown
}

export interface Base64 {
  encode(bytes: Uint8Array): string
  decode(text: string): Uint8Array
}

export function createBridgeValues(marker: string, base64: Base64): BridgeValues {
  // Reads this[key], because a Node Buffer has already turned itself into a list of numbers in `converted`.
  function mark(this: Record<string, unknown>, key: string, converted: unknown) {
    const value = this[key]
    if (value === undefined && Array.isArray(this)) return { [marker]: null }
    const bytes = toBytes(value)
    return bytes ? { [marker]: base64.encode(bytes) } : converted
  }
  function unmark(_key: string, value: unknown) {
    if (typeof value !== 'object' || value === null || !(marker in value)) return value
    const encoded = (value as Record<string, string | null>)[marker]
    return typeof encoded === 'string' ? base64.decode(encoded) : undefined
  }
  return {
    write: (value) => JSON.stringify(value, mark),
    read: (text) => JSON.parse(text, text.includes(marker) ? unmark : undefined),
  }
}

function toBytes(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null
}
