/*
 * Tells whether a request's Authorization header is exactly 'Bearer ' and the expected token, by
 * comparing SHA-256 digests of both.
 */
import { createHash, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

/** Takes equally long for every wrong token. */
export function hasBearerToken({ headers }: IncomingMessage, token: string): boolean {
  // timingSafeEqual throws for inputs of different lengths, which digests never have.
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return token !== '' && timingSafeEqual(digest(headers.authorization ?? ''), digest(`Bearer ${token}`))
}
