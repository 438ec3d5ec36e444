/** What a tool would be given, for the user who must allow it. */
import { cutText } from '../../cut-text.ts'
import { withMarksShown, withoutGaps } from '../asked-text.ts'

const SENSITIVE_FIELD_RE = /token|password|secret|key|auth|credential/i

const SHORT_LENGTH = 120

type Argument = { name: string; short: string; whole: string }

/**
 * The short form ends in "..." where there is more: all of it can be looked at before the answer, because nobody can
 * allow the end of a command that was cut off. Only secrets stay hidden.
 */
export function formatInput(input: Record<string, unknown>): Argument[] {
  return Object.entries(input).map(([name, value]) => {
    const whole = withMarksShown(textOf(hideSecret(name, value)))
    const text = withoutGaps(whole)
    return { name, whole, short: text.length > SHORT_LENGTH ? `${cutText(text, SHORT_LENGTH - 3)}...` : text }
  })
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value, hideSecret) ?? '')
}

function hideSecret(name: string, value: unknown): unknown {
  return SENSITIVE_FIELD_RE.test(name) ? '***' : value
}
