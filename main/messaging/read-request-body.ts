/*
 * Collects a request body as bytes, up to 4 MiB, and decodes it once whole, so characters split
 * between pieces survive.
 */
import type { IncomingMessage } from 'node:http'

const MAX_BODY_BYTES = 4 * 1024 * 1024

export async function readRequestBody(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request) {
    size += piece.length
    if (size > MAX_BODY_BYTES) throw new Error('The request is too long')
    pieces.push(piece)
  }
  return Buffer.concat(pieces).toString()
}
