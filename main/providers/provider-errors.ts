/** What went wrong with a provider: any failure of a call becomes one record, which decides how to go on. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { OLLAMA_PROVIDER_ID } from './provider-entry.ts'

type Failure<Kind extends string, Details extends object = object> = { kind: Kind; providerId: string } & Details

export type ProviderErrorInfo =
  | Failure<
      'rate_limited',
      {
        status: number
        retryAfterMs?: number | undefined
        quotaExhausted?: boolean
        creditSpent?: boolean
        upgradeUrl?: string | undefined
      }
    >
  | Failure<'subscription_required', { model: string; status: number; upgradeUrl?: string | undefined }>
  | Failure<'auth_failed', { status: number }>
  | Failure<'model_not_found', { model: string; status: number }>
  | Failure<'server_error', { status: number; message: string }>
  | Failure<'offline', { underlying: string; isUntrusted: boolean }>
  | Failure<'unknown', { raw: unknown }>

const QUOTA_WORDS =
  /weekly\s+usage\s+limit|weekly\s+limit|monthly\s+usage\s+limit|monthly\s+limit|usage\s+limit.*upgrade|upgrade\s+for\s+higher\s+limits|quota\s+exceeded/
/** Of accounts that pay for what they use. Only some services have a status of its own for it. */
const SPENT_CREDIT_WORDS =
  /exceeded\s+your\s+current\s+quota|credit\s+balance\s+is\s+too\s+low|insufficient\s+(credits?|balance|quota)\b|n[o']t\s+have\s+any\s+credits/
/** Gemini speaks of a quota also when it means the requests of a minute. */
const SHORT_PAUSE_WORDS = /retry\s+in\s+[\d.]+\s*m?s\b/
const SUBSCRIPTION_WORDS = /subscription|paid\s+plan|requires.*plan|upgrade/
const BUSY_WORDS =
  /concurrent|simultaneous|in.?flight|already\s+running|already\s+processing|busy|too\s+many|rate\s+limit|usage\s+limit|weekly\s+limit|quota/
const OLLAMA_QUOTA_WORDS = /weekly\s+limit|usage\s+limit|quota/
/** Not those about one faulty tool, for which the others would be given up. */
const NO_TOOLS_WORDS =
  /n[o']t support (tool|function)|support tool use|tools param requires|\b(tool|function)[ _-](use|choice|calling)\b[^.]{0,40}(not supported|not enabled|requires)/i
const NO_TOOLS_STATUSES: unknown[] = [400, 404, 422, 500, 501]
/** The key itself is good. */
const BARRED_MODEL_WORDS = /access to (the )?model\b/
const MISSING_MODEL_WORDS = /not.found|unknown|does.?not.?exist|invalid/

const NETWORK_CODES: unknown[] = [
  'ECONNREFUSED',
  'ECONNRESET',
  'ENOTFOUND',
  'UND_ERR_CONNECT_TIMEOUT',
  'ETIMEDOUT',
  'EAI_AGAIN',
]
/** Of OpenSSL. Agents keep only the message of an error, which ends with its code. */
const CERTIFICATE_CODES = /CERT|UNABLE_TO_VERIFY/
const MAX_CAUSE_DEPTH = 5
const MAX_QUOTED_LENGTH = 200
/** A provider may answer with a whole page, and the tests for words get slow on long texts. */
const MAX_JUDGED_LENGTH = 10_000

export function classifyProviderError(error: unknown, providerId: string, model: string): ProviderErrorInfo {
  const status = getErrorStatus(error)
  const text = extractProviderErrorMessage(error)
  const words = text.slice(0, MAX_JUDGED_LENGTH).toLowerCase()
  const upgradeUrl = /https?:\/\/[^\s)]+/.exec(text)?.[0]
  const limited = (quota: boolean) =>
    ({
      kind: 'rate_limited',
      providerId,
      status: status!,
      retryAfterMs: parseRetryAfter(getErrorHeaders(error)),
      ...(quota && { quotaExhausted: true }),
    }) as const

  const isLimited = status === 429 || status === 529
  if (isLimited && SHORT_PAUSE_WORDS.test(words)) return limited(false)
  if (status === 402 || (status && tellsOfSpentCredit(words))) return { ...limited(false), creditSpent: true }
  if (isLimited) {
    const quota = QUOTA_WORDS.test(words)
    return { ...limited(quota), ...(quota && { upgradeUrl }) }
  }
  if (status === 403 && providerId === OLLAMA_PROVIDER_ID) {
    if (SUBSCRIPTION_WORDS.test(words)) return { kind: 'subscription_required', providerId, model, status, upgradeUrl }
    if (BUSY_WORDS.test(words)) return { ...limited(OLLAMA_QUOTA_WORDS.test(words)), upgradeUrl }
    return { kind: 'server_error', providerId, status, message: text.slice(0, MAX_QUOTED_LENGTH) }
  }
  const isModelBarred = status === 403 && BARRED_MODEL_WORDS.test(words)
  if ((status === 401 || status === 403) && !isModelBarred) return { kind: 'auth_failed', providerId, status }
  if (
    status === 404 ||
    isModelBarred ||
    (status === 400 && words.includes('model') && MISSING_MODEL_WORDS.test(words))
  ) {
    return { kind: 'model_not_found', providerId, model, status }
  }
  if (status === 400) {
    const reason = [member(error, 'error', 'message'), member(error, 'error')].find(isText) ?? text
    return { kind: 'server_error', providerId, status, message: reason.slice(0, MAX_QUOTED_LENGTH) }
  }
  if (status && [405, 500, 502, 503].includes(status)) {
    return { kind: 'server_error', providerId, status, message: text.slice(0, MAX_QUOTED_LENGTH) }
  }
  if (isNetworkError(error)) {
    const isUntrusted = [text, ...codesOf(error)].some((place) => CERTIFICATE_CODES.test(String(place)))
    return { kind: 'offline', providerId, underlying: text.slice(0, MAX_QUOTED_LENGTH), isUntrusted }
  }
  return { kind: 'unknown', providerId, raw: error }
}

/** In lower case. */
export function tellsOfSpentCredit(words: string): boolean {
  return SPENT_CREDIT_WORDS.test(words) && !SHORT_PAUSE_WORDS.test(words)
}

/** What the model refuses altogether, so that it may answer the same request without. */
export function refusedExtra(error: unknown): 'tools' | 'temperature' | null {
  const status = getErrorStatus(error)
  const text = extractProviderErrorMessage(error).slice(0, MAX_JUDGED_LENGTH)
  if (NO_TOOLS_STATUSES.includes(status) && NO_TOOLS_WORDS.test(text)) return 'tools'
  return status === 400 && /\btemperature\b/i.test(text) ? 'temperature' : null
}

// ---- reading an error, whoever threw it

/** All that the error says, in each of the places where clients put it. */
function extractProviderErrorMessage(error: unknown): string {
  const data = member(error, 'response', 'data')
  const body = member(error, 'body')
  const places = [
    member(error, 'message'),
    member(error, 'error', 'message'),
    member(data, 'error'),
    member(data, 'error', 'message'),
    member(body, 'error'),
    member(body, 'error', 'message'),
    data,
    body,
  ]
  const texts = places.filter((text) => typeof text === 'string').map((text) => text.trim())
  return [...new Set(texts)].filter(Boolean).join(' ') || String(error)
}

function getErrorStatus(error: unknown): number | undefined {
  const places = [member(error, 'status'), member(error, 'response', 'status'), member(error, 'statusCode')]
  return places.find((status) => typeof status === 'number')
}

function getErrorHeaders(error: unknown): unknown {
  return member(error, 'headers') ?? member(error, 'response', 'headers') ?? member(error, 'cause', 'headers')
}

/** In milliseconds. The header holds seconds or a date. */
function parseRetryAfter(headers: unknown): number | undefined {
  const header =
    headers instanceof Headers
      ? headers.get('retry-after')
      : (member(headers, 'retry-after') ?? member(headers, 'Retry-After'))
  const value = String((Array.isArray(header) ? header[0] : header) ?? '').trim()
  if (!value) return undefined
  const seconds = Number(value)
  if (seconds >= 0) return Math.round(seconds * 1_000)
  const date = Date.parse(value)
  return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now())
}

function isNetworkError(error: unknown): boolean {
  if (codesOf(error).some((code) => NETWORK_CODES.includes(code))) return true
  const message = String(member(error, 'message') ?? '')
  return /^connection error\b/i.test(message) || /fetch failed/i.test(message)
}

/** Also those of its causes. */
function codesOf(error: unknown): unknown[] {
  const codes: unknown[] = []
  for (let cause = error; cause && codes.length < MAX_CAUSE_DEPTH; cause = member(cause, 'cause')) {
    codes.push(member(cause, 'code'))
  }
  return codes
}

function member(value: unknown, ...path: string[]): unknown {
  return path.reduce<unknown>((inner, name) => (isRecord(inner) ? inner[name] : undefined), value)
}
