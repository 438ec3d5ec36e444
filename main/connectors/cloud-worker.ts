/**
 * The cloud worker stands between the app and services whose secrets the app must not hold. It also keeps what a sign-in in
 * the user's browser came to until the app asks for it.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord, isText } from '../../window-bridge/shapes.ts'
import { describeFetchFailure } from '../fetch-failure.ts'
import { parseJson } from '../parse-json.ts'

const REQUEST_TIMEOUT_MS = 10_000
const POLL_TIMEOUT_MS = 300_000
const POLL_INTERVAL_MS = 500
const MIN_SESSION_ID_LENGTH = 8
const MAX_ERROR_LENGTH = 400

export type WorkerPollResult = { ok: true; data: Record<string, unknown> } | { ok: false; reason: string }

type Request = { method?: 'POST' | 'DELETE'; body?: object; timeoutMs?: number }
type Dependencies = { workerBaseUrl: string; fetch: typeof globalThis.fetch }

export class PipedreamWorkerError extends Error {
  override readonly name = 'PipedreamWorkerError'
  /** 0 when no answer came. */
  readonly status: number

  constructor(status: number, message: string, options?: ErrorOptions) {
    super(message, options)
    this.status = status
  }
}

export class CloudWorker {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Names a sign-in both to the page in the browser and to `pollWorker`. */
  generateSessionId(): string {
    return randomUUID()
  }

  /** Waits for what a sign-in in the browser came to. */
  async pollWorker(
    sessionId: string,
    { timeoutMs = POLL_TIMEOUT_MS, intervalMs = POLL_INTERVAL_MS } = {},
  ): Promise<WorkerPollResult> {
    if (sessionId.length < MIN_SESSION_ID_LENGTH) return { ok: false, reason: 'invalid_session_id' }
    const deadline = performance.now() + timeoutMs
    while (performance.now() < deadline) {
      const result = await this.#pollOnce(sessionId)
      if (result) return result
      await wait(intervalMs)
    }
    return { ok: false, reason: 'timeout' }
  }

  /** null while there is nothing to tell, also when the worker can't be reached. */
  async #pollOnce(sessionId: string): Promise<WorkerPollResult | null> {
    const { workerBaseUrl, fetch } = this.#dependencies
    try {
      const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
      const response = await fetch(`${workerBaseUrl}/poll/${encodeURIComponent(sessionId)}`, { signal })
      if (response.status >= 400 && response.status < 500) return { ok: false, reason: `worker_${response.status}` }
      const data: unknown = response.ok ? await response.json() : null
      if (!isRecord(data)) return null
      if (data.ok === true) return { ok: true, data }
      if (data.ok !== false || data.pending === true) return null
      return { ok: false, reason: isText(data.error) ? data.error : 'worker_error' }
    } catch {
      return null
    }
  }

  /** Answers null for an empty answer, and throws only a `PipedreamWorkerError`. */
  async pipedreamRequest(path: string, request: Request = {}): Promise<unknown> {
    const { method = 'GET', body, timeoutMs = REQUEST_TIMEOUT_MS } = request
    const { workerBaseUrl, fetch } = this.#dependencies
    const { status, ok, text } = await fetch(`${workerBaseUrl}/pipedream${path}`, {
      method,
      headers: { 'content-type': 'application/json', accept: 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
      signal: AbortSignal.timeout(timeoutMs),
    })
      .then(async (response) => ({ status: response.status, ok: response.ok, text: await response.text() }))
      .catch((error) => {
        throw new PipedreamWorkerError(0, `network error: ${describeFetchFailure(error)}`, { cause: error })
      })
    if (!ok) throw new PipedreamWorkerError(status, `worker ${status}: ${text.slice(0, MAX_ERROR_LENGTH)}`)
    if (!text) return null
    const answer = parseJson(text)
    if (answer === undefined) throw new PipedreamWorkerError(status, 'invalid JSON from worker')
    return answer
  }
}
