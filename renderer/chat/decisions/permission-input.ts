/** What a tool would be given, for the user who must allow it. */

const SENSITIVE_FIELD_RE = /token|password|secret|key|auth|credential/i

type Argument = { name: string; value: string }

/** All of it, because nobody can allow the end of a command that was cut off. Only secrets stay hidden. */
export function formatInput(input: Record<string, unknown>): Argument[] {
  return Object.entries(input).map(([name, value]) => ({ name, value: textOf(hideSecret(name, value)) }))
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : (JSON.stringify(value, hideSecret) ?? '')
}

function hideSecret(name: string, value: unknown): unknown {
  return SENSITIVE_FIELD_RE.test(name) ? '***' : value
}
