import { createHash } from 'node:crypto'

/** Tells two texts apart, and nothing more. null where there is none. */
export function shortHash(text: string | null | undefined): string | null {
  return text ? createHash('md5').update(text).digest('hex').slice(0, 16) : null
}

export function hashOf(record: object): string | null {
  return shortHash(JSON.stringify(record))
}
