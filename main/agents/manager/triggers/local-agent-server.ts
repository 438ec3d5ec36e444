/**
 * A small server on this computer, through which other programs reach the agents. Whoever asks has to know the token: the
 * user hands it to them by a variable of the environment.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { errorMessage } from '../../../../window-bridge/result.ts'

const MIN_TOKEN_LENGTH = 32

/** Without one that is long enough in the environment, a token that nobody outside knows. */
export function createLocalAgentToken(environment: NodeJS.ProcessEnv): string {
  const given = environment.TARVIO_LOCAL_AGENT_HTTP_TOKEN?.trim() ?? ''
  return given.length >= MIN_TOKEN_LENGTH ? given : randomBytes(32).toString('hex')
}

export function isLocalAgentHttpAuthorized({ headers }: IncomingMessage, token: string): boolean {
  const [, given = ''] = /^Bearer (.*)$/.exec(headers.authorization ?? '') ?? []
  const [one, other] = [Buffer.from(given.trim()), Buffer.from(token)]
  return one.length === other.length && timingSafeEqual(one, other)
}

export function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
}

export function sendUnauthorized(response: ServerResponse): void {
  sendJson(response, 401, { error: 'unauthorized' })
}

type Options = {
  port: number
  /** Begins its lines in the log. */
  listening: string
  failure: string
  /** What it throws or rejects with is logged; the caller gets no answer then. */
  answer: (request: IncomingMessage, response: ServerResponse) => Promise<void>
  log: (message: string) => void
}

export class LocalAgentServer {
  readonly #options: Options
  #server: Server | undefined

  constructor(options: Options) {
    this.#options = options
  }

  /** Nothing while it runs. The app goes on without it when its port is taken. */
  start(): void {
    if (this.#server) return
    const { port, listening, failure, answer, log } = this.#options
    const server = createServer((request, response) => {
      answer(request, response).catch((error) => {
        log(`${failure} ${errorMessage(error)}`)
        response.destroy()
      })
    })
    server.on('error', (error) => {
      log(`${failure} ${error.message}`)
      if (!server.listening && this.#server === server) this.#server = undefined
    })
    server.listen(port, '127.0.0.1', () => log(`${listening} http://127.0.0.1:${port}`))
    this.#server = server
  }

  stop(): void {
    this.#server?.close()
    this.#server?.closeAllConnections()
    this.#server = undefined
  }
}
