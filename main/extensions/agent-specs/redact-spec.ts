/** Takes out of a spec what nobody else should read: where the user's files lie, and what is or may hold a secret. */
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { redactMemorySecrets } from '../../redact-secrets.ts'

/** As words of their own: a `tokenBudget` is no token. */
const SECRET_KEY = /\b(?:api[_-]?key|secret|token|password|bearer|auth[_-]?code|refresh[_-]?token|access[_-]?token)\b/i
/**
 * Keys and passwords of no known form, which only the word before them gives away, and addresses that are one. Nothing looks
 * further than any of them is long: a prompt from elsewhere could hold the app up.
 */
const NAMED_SECRETS = [
  /(?<=(?:password|passwd|secret|token|api[ _-]?key)[\w-]{0,20}["']?\s?(?:[:=]|is\b)\s?["']?)(?=[^\s"',;]{0,99}\d)(?=[^\s"',;]{0,99}[a-z])[^\s"',;]{6,}/gi,
  /(?<=hooks\.slack\.com\/services\/|discord(?:app)?\.com\/api\/webhooks\/)[\w/-]+/gi,
]
const HOME_PATHS = [
  /\/Users\/[^/\s]+/g,
  /\/home\/[^/\s]+/g,
  /C:\\Users\\[^\\\s]+/g,
  /\/private\/var\/folders\/[^/\s]+\/[^/\s]+/g,
]

export function redactForExport<Value>(value: Value): Value {
  return redact(value) as Value
}

function redact(value: unknown): unknown {
  if (isText(value)) {
    const text = NAMED_SECRETS.reduce(
      (masked, secret) => masked.replace(secret, '<redacted>'),
      redactMemorySecrets(value),
    )
    return HOME_PATHS.reduce((masked, path) => masked.replace(path, '[REDACTED_PATH]'), text)
  }
  if (Array.isArray(value)) return value.map(redact)
  if (!isRecord(value)) return value
  const kept = Object.entries(value).filter(([key]) => !SECRET_KEY.test(key))
  return Object.fromEntries(kept.map(([key, member]) => [key, redact(member)]))
}
