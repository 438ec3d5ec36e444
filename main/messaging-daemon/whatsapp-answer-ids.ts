/**
 * The ids of Tarvio's answers on WhatsApp. Where the user has linked several computers, each reads what the others write as if it
 * came from the user: they would answer each other for ever.
 */
import { createHash, randomBytes } from 'node:crypto'

/** As the library begins them. */
const START = '3EB0'
const RANDOM_LENGTH = 12
const CHECK_LENGTH = 6

export function createAnswerId(): string {
  const random = randomBytes(RANDOM_LENGTH / 2)
    .toString('hex')
    .toUpperCase()
  return START + random + checkOf(random)
}

/**
 * All that came while this computer was away is told together. What stands before an answer was done by another one, and is not to
 * be done again.
 */
export function withoutAnswered<Message extends { key: { id?: string | null } }>(messages: Message[]): Message[] {
  const lastAnswer = messages.findLastIndex(({ key }) => isAnswerId(key.id ?? ''))
  return messages.slice(lastAnswer + 1)
}

function isAnswerId(id: string): boolean {
  const random = id.slice(START.length, START.length + RANDOM_LENGTH)
  return id === START + random + checkOf(random)
}

function checkOf(random: string): string {
  return createHash('sha256').update(`tarvio ${random}`).digest('hex').slice(0, CHECK_LENGTH).toUpperCase()
}
