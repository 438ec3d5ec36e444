import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'

const LIFETIME_S = 300

/** Signs session tokens in the form of the hosted sign-in service (JWT, HS256). Its key lives as long as the process. */
export class SessionTokens {
  readonly #key = randomBytes(32)
  readonly #now: () => number

  constructor(now: () => number) {
    this.#now = now
  }

  issue(userId: string, email: string): string {
    const issuedAt = Math.floor(this.#now() / 1_000)
    const claims = { sub: userId, email, iat: issuedAt, exp: issuedAt + LIFETIME_S }
    const body = [{ alg: 'HS256', typ: 'JWT' }, claims].map(encode).join('.')
    return `${body}.${this.#sign(body).toString('base64url')}`
  }

  /** Whether this run has signed the token and it is still good. */
  accepts(token: string): boolean {
    const [header, claims, signature] = token.split('.')
    if (!claims || !signature) return false
    const given = Buffer.from(signature, 'base64url')
    const expected = this.#sign(`${header}.${claims}`)
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return false
    return JSON.parse(Buffer.from(claims, 'base64url').toString()).exp > this.#now() / 1_000
  }

  #sign(text: string) {
    return createHmac('sha256', this.#key).update(text).digest()
  }
}

function encode(part: object) {
  return Buffer.from(JSON.stringify(part)).toString('base64url')
}
