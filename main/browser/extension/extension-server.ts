/** The port on which the extension finds the app. Whoever comes without the token gets nothing. */
import { timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { json } from 'node:stream/consumers'
import { type WebSocket, WebSocketServer } from 'ws'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'

/**
 * Goes out with each answer of `#answer`. `Authorization` has to be listed, or a browser's
 * preflight would stop a cross-origin request that carries the token.
 */
const CORS = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'POST, OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type, Authorization',
}

export type ExtensionServerOptions = {
  token: string
  isConnected: () => boolean
  getStatus: () => object
  runCommand: (method: string, params: Record<string, unknown>) => unknown
  onListening: (port: number) => void
  onSocket: (socket: WebSocket) => void
  log: (message: string) => void
}

export class ExtensionServer {
  readonly #options: ExtensionServerOptions
  readonly #http: Server
  /**
   * Opens no port of its own; it gets its connections from `#upgrade`, after the token was
   * checked.
   */
  readonly #sockets = new WebSocketServer({ noServer: true })

  constructor(options: ExtensionServerOptions) {
    this.#options = options
    this.#http = createServer((request, response) => void this.#answer(request, response))
    // Zero turns off Node's limits on how long a request and its headers may take to arrive.
    this.#http.requestTimeout = 0
    this.#http.headersTimeout = 0
    this.#http.on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head))
    this.#http.on('error', (error) => options.log(`http server error: ${error.message}`))
    // Port 0 lets the system pick a free one, which is known only once the server listens. Only
    // this machine can reach the address.
    this.#http.listen(0, '127.0.0.1', () => options.onListening((this.#http.address() as AddressInfo).port))
  }

  close(): void {
    this.#sockets.close()
    this.#http.close()
    // `close` takes no new connections but leaves busy ones to finish; this ends them at once.
    this.#http.closeAllConnections()
  }

  async #answer(request: IncomingMessage, response: ServerResponse) {
    const answer = (status: number, body?: object) => {
      response.writeHead(status, { ...CORS, ...(body && { 'Content-Type': 'application/json' }) })
      response.end(body && JSON.stringify(body))
    }
    const { isConnected, getStatus, runCommand } = this.#options
    const asked = `${request.method} ${request.url}`
    // A preflight carries no token, so it has to be answered before the check below.
    if (request.method === 'OPTIONS') return answer(204)
    // The whole URL is compared: `/health?a=1` does not match and goes on to the token check.
    if (asked === 'GET /health') return answer(200, { ok: true, connected: isConnected() })
    const given = (request.headers.authorization ?? '').replace(/^Bearer\s+/i, '').trim()
    if (!this.#isToken(given)) return answer(401, { ok: false, error: 'Unauthorized' })
    if (asked === 'GET /status') return answer(200, { ok: true, ...getStatus() })
    if (asked !== 'POST /api/command') return answer(404, { ok: false, error: 'Not found' })
    try {
      // Broken JSON throws here and is answered with 500, whereas valid JSON that is no record
      // ends as a missing method, with 400.
      const body = await json(request)
      const { method, params } = isRecord(body) ? body : {}
      if (!isText(method) || !method) return answer(400, { ok: false, error: 'Missing method' })
      // The command is awaited before `answer` writes a header, so a failing one can still be
      // answered with 500.
      answer(200, { ok: true, result: await runCommand(method, isRecord(params) ? params : {}) })
    } catch (error) {
      answer(500, { ok: false, error: errorMessage(error) })
    }
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const { onSocket, log } = this.#options
    socket.on('error', () => {}) // it has gone meanwhile
    // A URL that cannot be parsed gives null instead of throwing, and then counts as an empty
    // token.
    const address = URL.parse(request.url ?? '', 'http://localhost')
    if (this.#isToken(address?.searchParams.get('token') ?? '')) {
      return this.#sockets.handleUpgrade(request, socket, head, onSocket)
    }
    log('WebSocket upgrade rejected: invalid token')
    // There is no response object during an upgrade, so the status line is written by hand, and
    // the socket is destroyed once it is out.
    socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n', () => socket.destroy())
  }

  #isToken(given: string): boolean {
    const [known, told] = [Buffer.from(this.#options.token), Buffer.from(given)]
    // `timingSafeEqual` throws on unequal lengths, so these are compared first, in bytes. An empty
    // known token matches nothing, not even an empty one.
    return known.length > 0 && known.length === told.length && timingSafeEqual(known, told)
  }
}
