/**
 * Strict services refuse a request with any field that they don't know, such as the later additions to OpenAI's protocol.
 * They are asked again without it, and from then on at once.
 */
import { isText } from '../../window-bridge/shapes.ts'

/** With the name that the field had before, if any. */
const LATER_FIELDS: [field: string, olderName?: string][] = [
  ['stream_options'],
  ['max_completion_tokens', 'max_tokens'],
]
const UNKNOWN_FIELD = /extra inputs are not permitted|extra fields not permitted|unrecognized request argument/i

/** By address, for this run of the app. */
const refusedFields = new Map<string, Set<string>>()

export function withoutRefusedFields(address: string, body: RequestInit['body']): RequestInit['body'] {
  const refused = refusedFields.get(address)
  if (!refused || !isText(body)) return body
  const request = JSON.parse(body)
  for (const [field, olderName] of LATER_FIELDS) {
    if (!refused.has(field) || !(field in request)) continue
    if (olderName) request[olderName] = request[field]
    delete request[field]
  }
  return JSON.stringify(request)
}

/** Whether the request was refused for such a field. */
export function learnRefusedField(address: string, body: RequestInit['body'], refusal: string): boolean {
  if (!isText(body) || !UNKNOWN_FIELD.test(refusal)) return false
  const request = JSON.parse(body)
  const found = LATER_FIELDS.find(([field]) => refusal.includes(field) && field in request)
  if (found) refusedFields.set(address, new Set(refusedFields.get(address)).add(found[0]))
  return found !== undefined
}
