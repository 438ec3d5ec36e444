/**
 * Serves the vault to other programs of this user: over a socket, with one line of JSON for each request and each reply.
 * The requests of a connection overlap; a reply carries the id of its request.
 */
import { once } from 'node:events'
import { createServer, type Server, type Socket } from 'node:net'
import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import { ByteLines } from '../byte-lines.ts'
import type { MemoryService } from '../memory/index.ts'
import { listenOnPrivateSocket } from './private-socket.ts'
import { VAULT_RPC_ERROR_CODES } from './rpc-errors.ts'

type VaultMethod = (params: Record<string, unknown>) => unknown

type Options = {
  memoryService: MemoryService
  socketPath: string
  log: (message: string) => void
  /** Milliseconds that a change of the system's clock does not touch. */
  steadyNow: () => number
}
/** What one connection may still ask in the current window. */
type Budget = { left: number; refilledAt: number }
type Response = { id: unknown; result: unknown } | { id: unknown; error: { code: number; message: string } }

/** What a method answers when its result is JSON already. */
export class JsonResult {
  readonly json: Uint8Array

  constructor(json: Uint8Array) {
    this.json = json
  }
}

const RATE_LIMIT = { windowMs: 60_000, max: 100 }
const MAX_REQUEST_BYTES = 16 * 1024 * 1024

export class VaultRpcServer {
  readonly #options: Options
  readonly #methods = new Map<string, VaultMethod>()
  readonly #connections = new Set<Socket>()
  #server: Server | undefined
  #starting: Promise<void> | undefined

  constructor(options: Options) {
    this.#options = options
  }

  getMemoryService(): MemoryService {
    return this.#options.memoryService
  }

  registerMethod(name: string, method: VaultMethod): void {
    this.#methods.set(name, method)
  }

  async start(): Promise<void> {
    if (this.#server) return
    this.#starting ??= this.#listen().finally(() => {
      this.#starting = undefined
    })
    await this.#starting
  }

  /** Closes before it waits for anything: when the process ends, nothing after the first wait runs. */
  async stop(): Promise<void> {
    if (this.#starting) await this.#starting.catch(() => {})
    const server = this.#server
    if (!server) return
    this.#server = undefined
    const closed = once(server, 'close')
    server.close() // removes the socket's file too
    for (const socket of this.#connections) socket.destroy()
    await closed
  }

  async #listen() {
    const { socketPath, log } = this.#options
    // Half open: who has sent all its requests may say so, and still gets the replies.
    const server = createServer({ allowHalfOpen: true }, (socket) => this.#handleConnection(socket))
    await listenOnPrivateSocket(server, socketPath, log)
    server.on('error', (error) => log(`[vault-rpc] server error: ${error.message}`))
    this.#server = server
    log(`[vault-rpc] listening on ${socketPath}`)
  }

  #handleConnection(socket: Socket) {
    const { log, steadyNow } = this.#options
    const budget: Budget = { left: RATE_LIMIT.max, refilledAt: steadyNow() }
    const lines = new ByteLines()
    const running = new Set<Promise<void>>()
    const answer = (line: string) => {
      const answered = this.#answer(socket, line, budget).finally(() => running.delete(answered))
      running.add(answered)
    }
    this.#connections.add(socket)
    socket.on('close', () => this.#connections.delete(socket))
    socket.on('error', (error) => log(`[vault-rpc] socket error: ${error.message}`))
    socket.on('end', () => Promise.all(running).then(() => socket.end()))
    socket.on('data', (bytes) => {
      if (socket.writableEnded) return // the rest of a request that was too long
      for (const line of lines.add(bytes)) if (line.trim()) answer(line)
      if (lines.unfinishedLength > MAX_REQUEST_BYTES) {
        this.#writeResponse(socket, malformed(null))
        socket.end()
      }
    })
  }

  async #answer(socket: Socket, line: string, budget: Budget) {
    try {
      this.#writeResponse(socket, await this.#dispatch(line, budget))
    } catch (error) {
      this.#options.log(`[vault-rpc] dispatch threw: ${errorMessage(error)}`)
    }
  }

  async #dispatch(line: string, budget: Budget): Promise<Response> {
    let request: unknown
    try {
      request = JSON.parse(line)
    } catch {
      return failure(null, VAULT_RPC_ERROR_CODES.PARSE_ERROR, 'parse error')
    }
    if (!isRecord(request)) return malformed(null)
    const { id, method, params } = request
    if (id === undefined || typeof method !== 'string') return malformed(id ?? null)

    this.#refillTokens(budget)
    if (budget.left <= 0) return failure(id, VAULT_RPC_ERROR_CODES.RATE_LIMITED, 'rate limit exceeded')
    budget.left--
    const run = this.#methods.get(method)
    if (!run) return failure(id, VAULT_RPC_ERROR_CODES.METHOD_NOT_FOUND, `method not found: ${method}`)
    try {
      return { id, result: (await run(isRecord(params) ? params : {})) ?? null }
    } catch (error) {
      return failure(id, codeOf(error), errorMessage(error))
    }
  }

  /** The window does not slide: it starts anew with the first request after its end. */
  #refillTokens(budget: Budget) {
    const now = this.#options.steadyNow()
    if (now - budget.refilledAt < RATE_LIMIT.windowMs) return
    budget.left = RATE_LIMIT.max
    budget.refilledAt = now
  }

  #writeResponse(socket: Socket, response: Response) {
    if (socket.writableEnded) return // refused since this request came
    const noteFailure = (error?: Error | null) => {
      if (error) this.#options.log(`[vault-rpc] write failed: ${error.message}`)
    }
    if ('result' in response && response.result instanceof JsonResult) {
      socket.write(`{"id":${JSON.stringify(response.id)},"result":`)
      socket.write(response.result.json)
      socket.write('}\n', noteFailure)
    } else socket.write(`${JSON.stringify(response)}\n`, noteFailure)
  }
}

function failure(id: unknown, code: number, message: string): Response {
  return { id, error: { code, message } }
}

function malformed(id: unknown): Response {
  return failure(id, VAULT_RPC_ERROR_CODES.INVALID_PARAMS, 'malformed request')
}

function codeOf(error: unknown): number {
  const code = isRecord(error) ? error.code : undefined
  return typeof code === 'number' ? code : VAULT_RPC_ERROR_CODES.INTERNAL
}
