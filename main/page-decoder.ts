import { TextDecoder } from 'node:util'
import { encodingOf } from '../window-bridge/text-encoding.ts'

const CHARSET = /charset\s*=\s*["']?([\w-]+)/i
const MAX_DECLARATION_BYTES = 1_024

/** Older pages are written in the characters of their country. Most say so in the header of the answer or in their own. */
export function pageDecoder(start: Uint8Array, type: string): TextDecoder {
  const text = Buffer.from(start.subarray(0, MAX_DECLARATION_BYTES)).toString('latin1')
  const [, charset] = CHARSET.exec(type) ?? CHARSET.exec(/<meta\b[^>]*charset[^>]*>/i.exec(text)?.[0] ?? '') ?? []
  try {
    return new TextDecoder(charset ?? encodingOf(start))
  } catch {
    return new TextDecoder() // nobody knows that name
  }
}
