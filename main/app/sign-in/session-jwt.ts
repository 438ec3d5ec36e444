const MAX_LENGTH = 4096

export function isSessionJwt(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_LENGTH && /^[\w-]+\.[\w-]+\.[\w-]+$/.test(value)
}

/** Whom the token is for, by its own word: only the cloud worker can check the signature. */
export function readJwtSubject(jwt: string): string | null {
  try {
    const { sub } = JSON.parse(Buffer.from(jwt.split('.')[1]!, 'base64url').toString())
    return typeof sub === 'string' ? sub.trim() || null : null
  } catch {
    return null
  }
}
