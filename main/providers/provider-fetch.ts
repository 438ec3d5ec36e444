import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { parseJson } from '../parse-json.ts'
import { withoutKey } from '../redact-secrets.ts'
import { callSignal } from './calls-until-sleep.ts'
import { ENDLESS_ANSWER_TEXT } from './failure-texts.ts'
import { tellsOfSpentCredit } from './provider-errors.ts'
import { learnRefusedField, withoutRefusedFields } from './refused-fields.ts'
import { asStream, withTexts } from './text-stream.ts'

const REFUSED_KEY = /API_KEY_INVALID|API key (not valid|not found|expired)/i
/** The service is not offered in the user's country, or a proxy on the way refuses with a web page. */
const NOT_FOR_THE_KEY = /\b(country|region|territory|location)\b.{0,40}not supported|^\s*</i
/** Newer models of OpenAI want that, and are said to be missing, or the key to be refused. */
const NOT_VERIFIED = /organization must be verified/i
const TOO_MUCH =
  /(context|prompt).{0,20}(length|window|size)|(prompt|input|request|image)\b.{0,40}(too (long|large)|exceeds?)\b|too many (images|tokens)/i
/** Of a request that holds one: a damaged one, one of an odd size, or any for a model that only reads. */
const UNREADABLE_PICTURE = /\bimages?\b|image_url/i
/** More than the account may send in a minute, so that waiting does not help. */
const TOO_MUCH_FOR_A_MINUTE = /request too large/i
/** Of the user's own computer. To try again would change nothing, which a status of 500 would suggest. */
const TOO_LITTLE_MEMORY = /more system memory|out of memory/i
const MAX_JUDGED_LENGTH = 10_000

const MAX_REFUSAL_BYTES = 1_000_000
/** Of one that comes whole. */
const MAX_ANSWER_BYTES = 100_000_000

/** Some refusals come with a status that says something else, and the status decides how the app goes on. */
export async function providerFetch(
  address: Parameters<typeof fetch>[0],
  options: RequestInit = {},
  send = fetch,
): Promise<Response> {
  const body = withoutRefusedFields(`${address}`, options.body)
  const signal = callSignal(`${address}`, options)
  const answer = await send(address, { ...options, body, signal })
  if (answer.ok) {
    if (isOfType(answer, 'text/event-stream')) return withTexts(answer)
    const isStreamWanted = isOfType(answer, 'application/json') && String(body).includes('"stream":true')
    return isStreamWanted ? withTexts(await asStream(withinLimit(answer))) : withinLimit(answer)
  }
  const text = withoutKey(await readRefusal(answer), keyIn(options))
  if (learnRefusedField(`${address}`, body, text)) return providerFetch(address, options, send)
  const hasPicture = String(body).includes('"image_url"')
  const status = statusOf(answer.status, text.slice(0, MAX_JUDGED_LENGTH), hasPicture)
  return new Response(withReason(text) || null, { status, headers: answer.headers })
}

function keyIn({ headers }: RequestInit): string {
  return new Headers(headers).get('authorization')?.replace(/^Bearer /, '') ?? ''
}

/** The client library finds the reason only where OpenAI writes it. Google sends a list, and others write it at the top. */
function withReason(text: string): string {
  const answer = parseJson(text)
  const refusal = Array.isArray(answer) ? answer[0] : answer
  if (!isRecord(refusal)) return text
  const reason = refusal['message'] ?? refusal['detail']
  const error = reason && { message: isText(reason) ? reason : text }
  return JSON.stringify({ error, ...refusal })
}

function isOfType({ headers }: Response, type: string): boolean {
  return headers.get('content-type')?.startsWith(type) ?? false
}

/** A broken service may send without end. */
function withinLimit(answer: Response): Response {
  let length = 0
  const limit = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(chunk, controller) {
      length += chunk.length
      if (length > MAX_ANSWER_BYTES) throw new Error(ENDLESS_ANSWER_TEXT)
      controller.enqueue(chunk)
    },
  })
  return new Response(answer.body?.pipeThrough(limit) ?? null, answer)
}

async function readRefusal({ body }: Response): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  let length = 0
  try {
    for await (const chunk of body ?? []) {
      text += decoder.decode(chunk, { stream: true })
      length += chunk.length
      if (length >= MAX_REFUSAL_BYTES) break
    }
  } catch {
    // The status came whole, and it says more than the text.
  }
  return text
}

function statusOf(given: number, text: string, hasPicture: boolean): number {
  if (given === 500 && TOO_LITTLE_MEMORY.test(text)) return 400
  if (given === 403 && NOT_FOR_THE_KEY.test(text)) return 400
  if (NOT_VERIFIED.test(text)) return 400
  if (given !== 400 && given !== 429) return given
  if (tellsOfSpentCredit(text.toLowerCase())) return 402
  if (given === 429) return TOO_MUCH_FOR_A_MINUTE.test(text) ? 413 : given
  if (REFUSED_KEY.test(text)) return 401
  if (TOO_MUCH.test(text)) return 413
  return hasPicture && UNREADABLE_PICTURE.test(text) ? 415 : given
}
