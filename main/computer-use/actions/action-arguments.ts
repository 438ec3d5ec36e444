/** Reads the arguments of a desktop tool as what they are meant to be, whatever the model has written. */
import { isNumber, isText } from '../../../window-bridge/shapes.ts'

export type ActionArguments = Record<string, unknown>

/** Answers are short, and of a call that is cut off in the middle no argument is left. To type nothing would look like success. */
export const TEXT_MISSING = 'text is missing. A long one may have been cut off: type it in several parts.'

/** null for what is no number. */
export function numberOf(value: unknown): number | null {
  const number = isText(value) && value.trim() ? Number(value) : value
  return isNumber(number) && Number.isFinite(number) ? number : null
}

export function plainTextOf(value: unknown): string {
  return isText(value) || isNumber(value) ? String(value) : ''
}

/** A "+" at the end is the key itself, as in "cmd++". */
export function splitKeys(keys: string): string[] {
  const text = keys.trim()
  const isPlusPressed = text.endsWith('+')
  const names = (isPlusPressed ? text.slice(0, -1) : text).split('+').map((name) => name.trim().toLowerCase())
  return [...names, isPlusPressed ? '+' : ''].filter(Boolean)
}
