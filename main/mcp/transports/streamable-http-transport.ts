/*
 * Sends each message to an MCP server as an HTTP POST and passes on the messages found in the
 * response, be it JSON or an event stream. A session id from the response headers goes along with
 * later requests until the server no longer knows it; send then fails with SessionExpiredError. A
 * separate GET stream can bring what the server says between requests. All requests except the
 * farewell hang on one closing signal, which also silences the handlers.
 */
import { errorMessage } from '../../../window-bridge/result.ts'
import { EndpointNotFoundError, RateLimitedError, SessionExpiredError } from '../mcp-errors.ts'
import { readSseStream } from './event-stream.ts'
import { describeHttpError, httpFailure, parseRetryAfter, saysSessionExpired } from './http-errors.ts'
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

const SESSION_HEADER = 'Mcp-Session-Id'
/** Quitting waits for it. */
const FAREWELL_TIMEOUT_MS = 3_000
const TAG = 'mcp-streamable'

/** Each message is a request of its own, whose answer brings the server's messages. */
export class StreamableHTTPTransport implements McpTransport {
  readonly #url: string
  readonly #headers: Headers
  readonly #handlers: TransportHandlers
  readonly #services: TransportServices
  readonly #closing = new AbortController()
  /**
   * null until a server hands one out, and again once it has refused it as expired.
   */
  #sessionId: string | null = null
  #protocolVersion: string | null = null
  #serverStream: AbortController | null = null

  constructor(url: string, headers: Headers, handlers: TransportHandlers, services: TransportServices) {
    this.#url = url
    this.#headers = headers
    this.#handlers = handlers
    this.#services = services
  }

  async send(message: JsonRpcMessage, timeoutMs = POST_TIMEOUT_MS): Promise<void> {
    if (this.#closing.signal.aborted) throw new Error('StreamableHTTPTransport closed')
    const signal = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(timeoutMs)])
    // Kept from before the request, because another send may have begun a new session by the time
    // this one is refused.
    const sessionId = this.#sessionId
    const response = await this.#services.fetch(this.#url, {
      method: 'POST',
      headers: this.#buildHeaders(),
      body: JSON.stringify(message),
      signal,
    })
    if (!response.ok) throw await this.#readFailure(response, sessionId)
    // A response without the header leaves the known session in place.
    this.#sessionId = response.headers.get(SESSION_HEADER) ?? this.#sessionId
    // 202 only confirms receipt, so the body is dropped unread.
    if (response.status === 202) return void response.body?.cancel()
    const isAnswered = await deliverAnswer(response, signal, (answer) => this.#receive(answer))
    // Only a message with an id expects an answer. A notification may well get a 200 with an empty
    // body.
    if (isAnswered || message.id === undefined) return
    const type = response.headers.get('content-type') || 'unknown'
    throw new Error(`Expected an answer in the MCP protocol from ${describeAddress(this.#url)}, received "${type}"`)
  }

  setProtocolVersion(version: string): void {
    this.#protocolVersion = version
  }

  /** Not every server has one, and the transport works without it. */
  async startServerStream(): Promise<void> {
    if (this.#closing.signal.aborted) return
    this.#serverStream?.abort() // it belongs to an earlier session
    const stream = new AbortController()
    this.#serverStream = stream
    const signal = AbortSignal.any([this.#closing.signal, stream.signal])
    // Stays quiet after an abort, so a stream that was replaced or closed on purpose leaves no
    // failure in the log.
    const log = (text: string) => !signal.aborted && this.#services.log(TAG, text)
    // Failures end in the log rather than in a rejection, since callers may start the stream
    // without waiting for it. The promise settles only when the stream is over.
    try {
      // The later set wins, so this Accept replaces the one from messageHeaders that also offers
      // JSON.
      const headers = mergeHeaders(this.#buildHeaders(), { Accept: 'text/event-stream' })
      const response = await this.#services.fetch(this.#url, { headers, signal })
      if (!response.ok) {
        await response.body?.cancel()
        log(`server-stream not available status=${response.status} url=${describeAddress(this.#url)}`)
        return
      }
      await readSseStream(response, (event) => deliverEvent(event, (message) => this.#receive(message)), signal)
    } catch (error) {
      log(`server-stream ended: ${errorMessage(error)}`)
    }
  }

  async close(): Promise<void> {
    if (this.#closing.signal.aborted) return
    // Comes before the farewell, so that no new message is sent and requests under way break off.
    this.#closing.abort()
    if (!this.#sessionId) return
    // The farewell needs a signal of its own: the closing one has already aborted and would stop
    // it at once.
    const signal = AbortSignal.timeout(FAREWELL_TIMEOUT_MS)
    const farewell = this.#services.fetch(this.#url, { method: 'DELETE', headers: this.#buildHeaders(), signal })
    await farewell.then((response) => response.body?.cancel()).catch(() => {}) // the server ends the session by itself, too
  }

  #receive(message: JsonRpcMessage) {
    if (!this.#closing.signal.aborted) this.#handlers.onMessage(message)
  }

  async #readFailure(response: Response, sessionId: string | null): Promise<Error> {
    const { status, headers } = response
    const text = await describeHttpError(response)
    // Without a session nothing can have expired, so a 404 then falls through to the check below
    // and means a wrong address.
    if (sessionId && saysSessionExpired(status, text)) {
      // Two requests may both be refused for session A. If "initialize" has brought session B
      // between the two refusals, the second must not erase B.
      if (this.#sessionId === sessionId) this.#sessionId = null
      return new SessionExpiredError()
    }
    if (status === 404) return new EndpointNotFoundError(describeAddress(this.#url))
    if (status === 429 || status === 503) {
      // A Retry-After of "5" becomes 5000 ms; without the header the value is undefined.
      return new RateLimitedError(status, `HTTP ${status} ${text}`, parseRetryAfter(headers.get('retry-after')))
    }
    return httpFailure(status, `HTTP ${status} ${text}`)
  }

  #buildHeaders(): Headers {
    // Passed last below, so the session id wins over a configured header of the same name.
    const session: Record<string, string> = this.#sessionId ? { [SESSION_HEADER]: this.#sessionId } : {}
    return messageHeaders(this.#protocolVersion, this.#headers, session)
  }
}
