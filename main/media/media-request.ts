/** One request to a service, with what the user is told when it fails. */
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { describeFetchFailure } from '../fetch-failure.ts'
import { isSendableKey } from '../providers/chat-client.ts'
import { tellsOfSpentCredit } from '../providers/provider-errors.ts'
import { withoutKey } from '../redact-secrets.ts'
import type { MediaProviderSelection } from './media-providers.ts'
import type { MediaErrorCode, MediaFailure } from './media-result.ts'

/** Making, sending or bringing a file takes its time. */
export const LONG_TIMEOUT_MS = 300_000
export const SHORT_TIMEOUT_MS = 60_000
/** Before the second and the third try. */
const DOWNLOAD_PAUSES_MS = [2_000, 8_000]

/** `isUnknownModel`: the service says that it has no such model. */
export type CallFailure = MediaFailure & { isUnknownModel?: boolean }

/** The sentences of one service. */
export type Wording = {
  /** Before the reason. */
  unreachable: string
  rejected: string
  limited: string
  failed: (status: number) => string
  /** Before what the parser says. */
  notJson?: string
  /** Where the body says why; by default in `error.message`, or in `error` itself. */
  findReason?: (body: Record<string, unknown>) => string | undefined
  /** Whether the request was refused for what it asks. */
  isPolicy?: (body: Record<string, unknown>, reason: string) => boolean
}

export type MediaRequest = {
  path: string
  body?: object | FormData
  headers?: Record<string, string>
  timeoutMs?: number
}
type Provider = Pick<MediaProviderSelection, 'strategy' | 'baseUrl' | 'apiKey'>

export type MediaFetch = typeof fetch

export class MediaCalls {
  readonly #fetch: MediaFetch
  readonly #wait: (milliseconds: number) => Promise<unknown>

  constructor(fetchIt: MediaFetch, wait: (milliseconds: number) => Promise<unknown>) {
    this.#fetch = fetchIt
    this.#wait = wait
  }

  /** The answer as it came, when its status is a good one. */
  async send(
    provider: Provider,
    request: MediaRequest,
    wording: Wording,
  ): Promise<{ response: Response } | CallFailure> {
    // Of a key with a line break, the error text would quote all.
    if (!isSendableKey(provider.apiKey)) return { error: wording.rejected, code: 'auth' }
    let response: Response
    try {
      response = await this.#fetch(`${provider.baseUrl}${request.path}`, initOf(provider, request))
    } catch (error) {
      return { error: `${wording.unreachable}: ${describeFetchFailure(error)}`, code: 'network' }
    }
    const { status } = response
    if (response.ok) return { response }
    const body = parseRecord(withoutKey(await response.text().catch(() => ''), provider.apiKey))
    const isMissing = status === 404 || (isRecord(body.error) && body.error.code === 'model_not_found')
    const mark = isMissing && { isUnknownModel: true }
    // Only it tells of an organisation that is not verified, or of a quota that is used up for good.
    const reason = (wording.findReason ?? messageIn)(body) ?? ''
    if (status === 401 || status === 403) {
      return { error: `${wording.rejected} ${reason}`.trim(), code: 'auth', status, ...mark }
    }
    if (status === 429) {
      const isSpent = tellsOfSpentCredit(reason.toLowerCase())
      return { error: isSpent ? reason : `${wording.limited} ${reason}`.trim(), code: 'rate_limited', status }
    }
    const error = reason || wording.failed(status)
    const code: MediaErrorCode = wording.isPolicy?.(body, error) ? 'content_policy' : 'other'
    return { error, code, status, ...mark }
  }

  /** The answer as a record; `{}` for JSON of another shape. */
  async ask(
    provider: Provider,
    request: MediaRequest,
    wording: Wording,
  ): Promise<{ body: Record<string, unknown> } | CallFailure> {
    const answer = await this.send(provider, request, wording)
    if ('error' in answer) return answer
    try {
      const body: unknown = await answer.response.json()
      return { body: isRecord(body) ? body : {} }
    } catch (error) {
      return { error: `${wording.notJson}: ${(error as Error).message}`, code: 'other', status: answer.response.status }
    }
  }

  /** A result that lies elsewhere. It is paid for, so it is not given up at once. Undefined when it can't be had. */
  async download(address: string, headers: Record<string, string> = {}): Promise<Buffer | undefined> {
    for (const pause of [0, ...DOWNLOAD_PAUSES_MS]) {
      if (pause) await this.#wait(pause)
      try {
        const response = await this.#fetch(address, { headers, signal: AbortSignal.timeout(LONG_TIMEOUT_MS) })
        // For a film, `arrayBuffer()` stops the app several times as long.
        const bytes = response.ok ? Buffer.concat(await Array.fromAsync(response.body ?? [])) : null
        if (bytes?.length) return bytes
      } catch {
        // Perhaps the next time.
      }
    }
    return undefined
  }
}

/** A model's id may come from anywhere, and stands in the address. */
export function modelPath(model: string): string {
  const segments = model.split('/').filter((segment) => segment && segment !== '.' && segment !== '..')
  return segments.map(encodeURIComponent).join('/')
}

export function messageIn({ error }: Record<string, unknown>): string | undefined {
  const message = isRecord(error) ? error.message : error
  return isText(message) && message ? message : undefined
}

export function recordsIn(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isRecord) : []
}

function initOf(
  { strategy, apiKey }: Provider,
  { body, headers, timeoutMs = LONG_TIMEOUT_MS }: MediaRequest,
): RequestInit {
  const signal = AbortSignal.timeout(timeoutMs)
  const all = { ...keyHeaders(strategy, apiKey), ...headers }
  if (!body) return { headers: all, signal }
  if (body instanceof FormData) return { method: 'POST', body, headers: all, signal }
  return { method: 'POST', body: JSON.stringify(body), headers: { 'Content-Type': 'application/json', ...all }, signal }
}

function keyHeaders(strategy: Provider['strategy'], apiKey: string): Record<string, string> {
  if (strategy === 'google') return { 'x-goog-api-key': apiKey }
  return strategy === 'elevenlabs' ? { 'xi-api-key': apiKey } : { Authorization: `Bearer ${apiKey}` }
}

function parseRecord(text: string): Record<string, unknown> {
  try {
    const body: unknown = JSON.parse(text)
    return isRecord(body) ? body : {}
  } catch {
    return {}
  }
}
