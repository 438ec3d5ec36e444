/**
 * Strict services refuse a request with any field that they don't know, such as the later additions to OpenAI's protocol, and
 * some models take no instructions of their own or no order to answer in JSON. They are asked again without it, and from then
 * on at once.
 */
import { isText } from '../../window-bridge/shapes.ts'

type Message = { role: string; content?: string | object[] | null }
type Request = { model?: string; messages?: Message[]; [field: string]: unknown }
type Refusable = {
  isIn: (request: Request) => boolean
  isRefused: (refusal: string) => boolean
  leaveOut: (request: Request) => void
}

const UNKNOWN_FIELD = /extra inputs are not permitted|extra fields not permitted|unrecognized request argument/i
const NO_INSTRUCTIONS =
  /system (role|messages?|prompts?)\b.{0,20}not (supported|allowed)|n[o']t support (the )?['"]?system\b/i

const REFUSABLE: Refusable[] = [
  laterField('stream_options'),
  laterField('max_completion_tokens', 'max_tokens'),
  { ...laterField('response_format'), isRefused: (refusal) => /response_format|json mode/i.test(refusal) },
  {
    isIn: ({ messages }) => messages?.[0]?.role === 'system',
    isRefused: (refusal) => NO_INSTRUCTIONS.test(refusal),
    leaveOut(request) {
      request.messages = asWordsOfUser(request.messages!)
    },
  },
]

/** By address and model, for this run of the app. */
const refused = new Map<string, Set<Refusable>>()

export function withoutRefusedFields(address: string, body: RequestInit['body']): RequestInit['body'] {
  if (refused.size === 0 || !isText(body)) return body
  const request: Request = JSON.parse(body)
  const leftOut = refused.get(`${address} ${request.model}`)
  if (!leftOut) return body
  for (const refusable of leftOut) if (refusable.isIn(request)) refusable.leaveOut(request)
  return JSON.stringify(request)
}

/** Whether the request was refused for such a field. */
export function learnRefusedField(address: string, body: RequestInit['body'], refusal: string): boolean {
  if (!isText(body)) return false
  const meant = REFUSABLE.filter(({ isRefused }) => isRefused(refusal))
  if (meant.length === 0) return false
  const request: Request = JSON.parse(body)
  const sent = meant.find(({ isIn }) => isIn(request))
  if (!sent) return false
  const key = `${address} ${request.model}`
  refused.set(key, new Set(refused.get(key)).add(sent))
  return true
}

/** With the name that the field had before, if any. */
function laterField(field: string, olderName?: string): Refusable {
  return {
    isIn: (request) => field in request,
    isRefused: (refusal) => refusal.includes(field) && UNKNOWN_FIELD.test(refusal),
    leaveOut(request) {
      if (olderName) request[olderName] = request[field]
      delete request[field]
    },
  }
}

/** Before their first message, since some services refuse two in a row. */
function asWordsOfUser([instructions, next, ...others]: Message[]): Message[] {
  const said = partsOf(instructions)
  if (next?.role !== 'user') return [{ role: 'user', content: said }, ...(next ? [next, ...others] : [])]
  const isPlain = isText(instructions?.content) && isText(next.content)
  const content = isPlain ? `${instructions.content}\n\n${next.content}` : [...said, ...partsOf(next)]
  return [{ ...next, content }, ...others]
}

function partsOf(message: Message | undefined): object[] {
  const { content } = message ?? {}
  return isText(content) ? [{ type: 'text', text: content }] : (content ?? [])
}
