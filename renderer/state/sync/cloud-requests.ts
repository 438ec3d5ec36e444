/** Speaks to the cloud worker for the signed-in user. Nothing here rejects: the app works without the cloud. */
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { getJwtTimes } from '../../sign-in/account-profile.ts'
import type { SyncResource } from './rows.ts'

const MAX_PAGES = 1_000
const REQUEST_TIMEOUT_MS = 15_000
const MAX_RETRIES = 3
const RETRY_BASE_DELAY_MS = 500
/** A sign-in that is being renewed, a request that took too long, and one too many: the same may be taken later. */
const REFUSED_FOR_NOW = [401, 403, 408, 429]

/** `refused` is for good: the same would be refused again. */
export type Delivery = 'accepted' | 'refused' | 'failed'

type Dependencies = {
  getConfig: () => Promise<{ workerBaseUrl: string }>
  /** null when this user has no session. It is asked for each request, since a token is good for about a minute. */
  getToken: (userId: string) => Promise<string | null>
  fetch: typeof globalThis.fetch
}

export class CloudRequests {
  readonly #dependencies: Dependencies
  #workerBaseUrl: Promise<string> | undefined
  #latestToken: string | null = null
  #clockLagMs = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** By how much this computer's clock is behind at least, as the latest token tells; less than 0 where it is ahead. */
  get clockLagMs(): number {
    return this.#clockLagMs
  }

  async send(userId: string, method: 'POST' | 'PUT', path: string, body: object, label: string): Promise<Delivery> {
    let failure = ''
    for (let attempt = 0; attempt < MAX_RETRIES; attempt++) {
      if (attempt > 0) await wait(RETRY_BASE_DELAY_MS * 2 ** (attempt - 1))
      try {
        const response = await this.#request(userId, path, { method, body: JSON.stringify(body) })
        if (!response) return 'failed'
        const { ok, status } = response
        if (ok) return 'accepted'
        if (status >= 400 && status < 500) {
          const isTokenRefused = status === 401 || status === 403
          console.warn(
            isTokenRefused
              ? `[sync] ${label} auth rejected (${status})`
              : `[sync] ${label} ${method} → ${status} (dropped)`,
          )
          return REFUSED_FOR_NOW.includes(status) ? 'failed' : 'refused'
        }
        failure = `HTTP ${status}`
      } catch (error) {
        failure = errorMessage(error)
      }
    }
    console.error(`[sync] ${label} ${method} dropped after ${MAX_RETRIES} retries`, failure)
    return 'failed'
  }

  /** null when no record came. */
  async getJson(userId: string, path: string): Promise<Record<string, unknown> | null> {
    try {
      const response = await this.#request(userId, path, {})
      if (!response) return null
      if (!response.ok) {
        console.warn(`[sync] GET ${path} → ${response.status}`)
        return null
      }
      const answer: unknown = await response.json()
      return isRecord(answer) ? answer : null
    } catch (error) {
      console.warn(`[sync] GET ${path} failed`, errorMessage(error))
      return null
    }
  }

  /** What has changed since, the oldest first; null in place of the rest when the cloud does not tell it. */
  async *readPages(userId: string, resource: SyncResource, since: number): AsyncGenerator<unknown[] | null> {
    let cursor: string | null = null
    for (let page = 0; page < MAX_PAGES; page++) {
      const place: string = cursor === null ? '' : `&cursor=${encodeURIComponent(cursor)}`
      const reply = await this.getJson(userId, `/sync/${resource}?since=${since}${place}`)
      if (reply?.ok !== true || !Array.isArray(reply.items)) return yield null
      yield reply.items
      cursor = isText(reply.cursor) ? reply.cursor : null
      if (cursor === null) return
    }
  }

  async #request(userId: string, path: string, request: RequestInit): Promise<Response | null> {
    const { getConfig, getToken, fetch } = this.#dependencies
    this.#workerBaseUrl ??= getConfig().then(({ workerBaseUrl }) => workerBaseUrl.replace(/\/+$/, ''))
    const address = await this.#workerBaseUrl
    const token = await getToken(userId)
    if (!token) return null
    if (token !== this.#latestToken) {
      this.#latestToken = token
      const { from, to } = getJwtTimes(token)
      const now = Date.now()
      this.#clockLagMs = Math.max(0, from - now) + Math.min(0, to - now)
    }
    const headers = { authorization: `Bearer ${token}`, ...(request.body && { 'content-type': 'application/json' }) }
    const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    return fetch(`${address}${path}`, { ...request, headers, signal, credentials: 'omit', redirect: 'error' })
  }
}

function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
