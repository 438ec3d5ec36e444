import type { McpToolRecord } from '../../window-bridge/mcp-servers.ts'
import { isRecord, isText, recordOf } from '../../window-bridge/shapes.ts'
import { MAY_BE_DONE, mayBeDone } from '../unanswered-act.ts'
import { ArgumentsRefusedError, SessionExpiredError } from './mcp-errors.ts'
import { PROTOCOL_VERSION } from './transports/http-messages.ts'
import { formatJsonRpcError, type JsonRpcMessage } from './transports/json-rpc.ts'
import type { McpTransport, TransportHandlers } from './transports/mcp-transport.ts'

const REQUEST_TIMEOUT_MS = 30_000
/** Some tools work for minutes. */
export const CALL_TIMEOUT_MS = 300_000
export const REQUEST_TIMEOUT_ERROR = 'request timeout'
/** A faulty server names a next page for ever. */
const MAX_TOOL_PAGES = 100
/** Of JSON-RPC. */
const INVALID_PARAMS = -32602
const METHOD_NOT_FOUND = -32601
const CLIENT_INFO = { name: 'Tarvio', version: '0.1.0' }

const isTool = recordOf<{ name: string }>({ name: isText })

type RequestLimits = { signal?: AbortSignal | undefined; timeoutMs?: number }

type PendingRequest = {
  promise: Promise<unknown>
  resolve(result: unknown): void
  reject(error: Error): void
  timer: NodeJS.Timeout
}

type Dependencies = {
  openTransport(handlers: TransportHandlers): McpTransport
  /** Unique across all servers. */
  nextRequestId(): string
  requestTimeoutMs?: number
  onToolsChanged(): void
  /** Not called for an end that `close` caused. */
  onClose(): void
  log: (message: string) => void
}

/**
 * One conversation with an MCP server. When the server has forgotten it, it begins anew, and the request that was refused is
 * sent once more.
 */
export class McpSession {
  readonly #dependencies: Dependencies
  readonly #transport: McpTransport
  readonly #pending = new Map<string, PendingRequest>()
  /** The beginning that is under way or done. */
  #beginning: Promise<void> | null = null
  #isClosed = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#transport = dependencies.openTransport({
      onMessage: (message) => this.#receive(message),
      onClose: () => {
        if (this.#isClosed) return
        this.#isClosed = true
        this.#rejectPending('transport closed')
        dependencies.onClose()
      },
    })
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  async whenIdle(): Promise<void> {
    while (this.#pending.size > 0) {
      const calls = Array.from(this.#pending.values(), ({ promise }) => promise)
      await Promise.allSettled(calls)
    }
  }

  begin(): Promise<void> {
    if (this.#beginning) return this.#beginning
    const beginning = this.#initialize()
    this.#beginning = beginning
    beginning.catch(() => {
      if (this.#beginning === beginning) this.#beginning = null
    })
    return beginning
  }

  async request(method: string, params: object, limits: RequestLimits = {}): Promise<unknown> {
    const beginning = this.begin()
    await beginning
    try {
      return await this.#send(method, params, limits)
    } catch (error) {
      if (!(error instanceof SessionExpiredError)) throw error
    }
    // Of several requests that were refused together, the first begins anew for all.
    if (this.#beginning === beginning) this.#beginning = null
    await this.begin()
    // Where every session is soon forgotten, listing the tools would otherwise ask for itself again and again.
    if (method !== 'tools/list') this.#dependencies.onToolsChanged()
    return this.#send(method, params, limits)
  }

  async listTools(): Promise<McpToolRecord[]> {
    const tools: McpToolRecord[] = []
    const cursors = new Set<unknown>()
    let cursor: unknown
    do {
      cursors.add(cursor)
      const page = await this.request('tools/list', cursor === undefined ? {} : { cursor })
      if (!isRecord(page)) break
      if (Array.isArray(page['tools'])) tools.push(...page['tools'].filter(isTool).map(readTool))
      cursor = page['nextCursor'] ?? undefined
    } while (cursor !== undefined && !cursors.has(cursor) && cursors.size < MAX_TOOL_PAGES)
    return tools
  }

  async close(reason: string): Promise<void> {
    this.#isClosed = true
    this.#rejectPending(reason)
    await this.#transport.close()
  }

  async #initialize() {
    const answer = await this.#send('initialize', {
      protocolVersion: PROTOCOL_VERSION,
      capabilities: { tools: {} },
      clientInfo: CLIENT_INFO,
    })
    const version = isRecord(answer) ? answer['protocolVersion'] : null
    this.#transport.setProtocolVersion?.(isText(version) && version.trim() ? version : PROTOCOL_VERSION)
    await this.#transport.send({ jsonrpc: '2.0', method: 'notifications/initialized' })
    this.#transport.startServerStream?.()
  }

  async #send(method: string, params: object, limits: RequestLimits = {}): Promise<unknown> {
    const { signal, timeoutMs = this.#dependencies.requestTimeoutMs ?? REQUEST_TIMEOUT_MS } = limits
    if (this.#isClosed) throw new Error('disconnected')
    signal?.throwIfAborted()
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const id = this.#dependencies.nextRequestId()
    const timer = setTimeout(() => this.#take(id)?.reject(new Error(REQUEST_TIMEOUT_ERROR)), timeoutMs)
    this.#pending.set(id, { promise, resolve, reject, timer })
    const abort = () => this.#take(id)?.reject(new Error('aborted'))
    signal?.addEventListener('abort', abort)
    this.#transport
      .send({ jsonrpc: '2.0', id, method, params }, timeoutMs)
      .catch((error) => this.#take(id)?.reject(method === 'tools/call' ? tellDoubt(error) : error))
    try {
      return await promise
    } finally {
      signal?.removeEventListener('abort', abort)
    }
  }

  #receive(message: JsonRpcMessage) {
    const { id, method, result, error } = message
    if ('result' in message || 'error' in message) {
      const request = this.#take(String(id))
      if (error === undefined || error === null) request?.resolve(result)
      else {
        const isRefusal = isRecord(error) && error['code'] === INVALID_PARAMS
        request?.reject(new (isRefusal ? ArgumentsRefusedError : Error)(formatJsonRpcError(error)))
      }
    } else if (method === 'notifications/tools/list_changed') {
      this.#dependencies.onToolsChanged()
    } else {
      this.#dependencies.log(`unhandled inbound method=${method}`)
      if (id !== undefined && id !== null) this.#refuse(id, method)
    }
  }

  /** A tool that asks something back would wait for the answer until its time is up. */
  #refuse(id: string | number, method: string | undefined) {
    const answer =
      method === 'ping'
        ? { result: {} }
        : { error: { code: METHOD_NOT_FOUND, message: `Tarvio cannot answer "${method}"` } }
    this.#transport.send({ jsonrpc: '2.0', id, ...answer }).catch(() => {}) // the server waits for it no longer
  }

  /** A request is over once: whatever comes later finds it gone. */
  #take(id: string): PendingRequest | undefined {
    const request = this.#pending.get(id)
    clearTimeout(request?.timer)
    this.#pending.delete(id)
    return request
  }

  #rejectPending(reason: string) {
    for (const id of this.#pending.keys()) this.#take(id)?.reject(new Error(reason))
  }
}

/** Also a gateway that has waited in vain has passed the call on. */
function tellDoubt(error: Error): Error {
  const isLost = mayBeDone(error, 'POST') || /^HTTP 5[02]4\b/.test(error.message)
  return isLost ? new Error(`The server gave no answer. ${MAY_BE_DONE}`) : error
}

/** Kept as sent, but for texts that are none. */
function readTool({ title, description, ...tool }: { name: string; title?: unknown; description?: unknown }) {
  return { ...tool, ...(isText(title) && { title }), ...(isText(description) && { description }) }
}
