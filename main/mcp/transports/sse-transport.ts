import { readFailure, SessionExpiredError } from '../mcp-errors.ts'
import { readSseStream, type SseEvent } from './event-stream.ts'
import { describeHttpError, httpFailure, saysSessionExpired } from './http-errors.ts'
import {
  deliverAnswer,
  deliverEvent,
  describeAddress,
  mergeHeaders,
  messageHeaders,
  POST_TIMEOUT_MS,
} from './http-messages.ts'
import type { JsonRpcMessage } from './json-rpc.ts'
import type { McpTransport, TransportHandlers, TransportServices } from './mcp-transport.ts'

const RECONNECT_DELAYS_MS = [1_000, 2_000, 4_000, 8_000, 30_000]
/** Less is only a clock that is put right. */
const MIN_SLEEP_MS = 60_000
const TAG = 'mcp-sse'

/**
 * The older way by HTTP: one stream brings all messages of the server, and says where to send those of the app. A stream that
 * breaks is opened again; there is never more than one.
 */
export class SSETransport implements McpTransport {
  readonly #url: string
  readonly #headers: Headers
  readonly #handlers: TransportHandlers
  readonly #services: TransportServices
  readonly #closing = new AbortController()
  #protocolVersion: string | null = null
  #stream: AbortController | null = null
  /** null while there is no stream. */
  #endpointUrl: string | null = null
  #opening: Promise<void> | null = null
  #sleepBefore = readSleep()
  /** Some servers refuse everything in it before "initialize". */
  #isNewSession = false
  #reconnects = 0
  #reconnectTimer: NodeJS.Timeout | undefined

  constructor(url: string, headers: Headers, handlers: TransportHandlers, services: TransportServices) {
    this.#url = url
    this.#headers = headers
    this.#handlers = handlers
    this.#services = services
  }

  async send(message: JsonRpcMessage, timeoutMs = POST_TIMEOUT_MS): Promise<void> {
    if (this.#closing.signal.aborted) throw new Error('SSETransport closed')
    await this.#ensureStream()
    const endpointUrl = this.#endpointUrl
    if (!endpointUrl) throw new Error('SSE endpoint URL not advertised by server')
    if (message.method === 'initialize') this.#isNewSession = false
    if (this.#isNewSession) throw new SessionExpiredError()
    const signal = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(timeoutMs)])
    const response = await this.#services.fetch(endpointUrl, {
      method: 'POST',
      headers: messageHeaders(this.#protocolVersion, this.#headers),
      body: JSON.stringify(message),
      signal,
    })
    if (!response.ok) throw await this.#readFailure(response, endpointUrl)
    if (response.status === 202) return void response.body?.cancel()
    await deliverAnswer(response, signal, (answer) => this.#receive(answer))
  }

  setProtocolVersion(version: string): void {
    this.#protocolVersion = version
  }

  async close(): Promise<void> {
    clearTimeout(this.#reconnectTimer)
    this.#closing.abort()
    this.#endpointUrl = null
  }

  async #readFailure(response: Response, endpointUrl: string): Promise<Error> {
    const text = await describeHttpError(response)
    if (!saysSessionExpired(response.status, text)) return httpFailure(response.status, text)
    if (this.#endpointUrl === endpointUrl) {
      this.#stream?.abort() // it may not have noticed yet that its server is gone
      this.#endpointUrl = null
    }
    return new SessionExpiredError()
  }

  #ensureStream(): Promise<void> {
    if (this.#endpointUrl && Math.abs(readSleep() - this.#sleepBefore) > MIN_SLEEP_MS) {
      // After a sleep of the computer nothing arrives in it any more, while the server may still take orders and carry them out.
      this.#stream?.abort()
      this.#endpointUrl = null
    }
    if (this.#endpointUrl) return Promise.resolve()
    this.#opening ??= this.#openStream().finally(() => {
      this.#opening = null
    })
    return this.#opening
  }

  /** Resolves once the server has said where to send messages; the stream is then read until it ends. */
  async #openStream(): Promise<void> {
    const stream = new AbortController()
    this.#stream = stream
    this.#sleepBefore = readSleep()
    const signal = AbortSignal.any([this.#closing.signal, stream.signal])
    const timer = setTimeout(() => stream.abort(), POST_TIMEOUT_MS)
    try {
      const response = await this.#services.fetch(this.#url, {
        headers: mergeHeaders({ Accept: 'text/event-stream' }, this.#headers),
        signal,
      })
      if (!response.ok) throw httpFailure(response.status, await describeHttpError(response))
      const type = response.headers.get('content-type') || 'unknown'
      if (!type.toLowerCase().includes('text/event-stream')) {
        await response.body?.cancel()
        throw new Error(`Expected text/event-stream from ${describeAddress(this.#url)}, received "${type}"`)
      }
      const { promise, resolve, reject } = Promise.withResolvers<void>()
      readSseStream(response, (event) => this.#handleEvent(event, resolve), signal)
        .then(() => reject(new Error('SSE stream closed before endpoint was advertised')), reject)
        .finally(() => !signal.aborted && this.#endStream())
      await promise
    } finally {
      clearTimeout(timer)
    }
  }

  #handleEvent(event: SseEvent, opened: () => void) {
    if (this.#closing.signal.aborted) return
    if (event.event !== 'endpoint') return deliverEvent(event, (message) => this.#receive(message))
    if (!this.#endpointUrl) this.#isNewSession = true
    this.#endpointUrl = new URL(event.data, this.#url).href
    this.#reconnects = 0
    opened()
  }

  #receive(message: JsonRpcMessage) {
    if (!this.#closing.signal.aborted) this.#handlers.onMessage(message)
  }

  #endStream() {
    const wasOpen = this.#endpointUrl !== null
    this.#endpointUrl = null
    if (wasOpen) this.#scheduleReconnect()
  }

  /** A message that is sent meanwhile opens the stream itself, and the scheduled attempt then finds it open. */
  #scheduleReconnect() {
    if (this.#closing.signal.aborted) return
    const url = describeAddress(this.#url)
    const delay = RECONNECT_DELAYS_MS[this.#reconnects]
    if (delay === undefined) {
      this.#services.log(TAG, `reconnect exhausted url=${url}`)
      return this.#handlers.onClose()
    }
    const attempt = ++this.#reconnects
    this.#services.log(TAG, `reconnecting in ${delay}ms (attempt ${attempt}) url=${url}`)
    clearTimeout(this.#reconnectTimer)
    this.#reconnectTimer = setTimeout(async () => {
      try {
        await this.#ensureStream()
      } catch (error) {
        this.#services.log(TAG, `reconnect attempt ${attempt} failed: ${readFailure(error)}`)
        this.#scheduleReconnect()
      }
    }, delay)
  }
}

/** Grows by the time for which the computer sleeps: only the first of the two goes on then. */
function readSleep(): number {
  return Date.now() - performance.now()
}
