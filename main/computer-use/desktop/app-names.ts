import { cutText } from '../../cut-text.ts'

const MAX_APP_NAME_LENGTH = 40

/** For names that go into a prompt: a program may call itself anything. */
export function sanitizeAppName(name: string): string {
  return cutText(name.replace(/[^\p{L}\p{M}\p{Nd}_ .&'()+-]/gu, ''), MAX_APP_NAME_LENGTH)
}
