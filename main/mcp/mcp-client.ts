/*
 * Keeps one session per MCP server id, through which tools are listed and called. `connect` starts
 * a run of attempts; an attempt opens a session, stores it in `#servers` and asks for the tools,
 * and only then does the state turn to 'connected' and let `callTool` through. Failed calls are
 * counted, and several in a short time take the server out of use until a timer connects it anew.
 * Entries of `#servers` and `#runs` may be replaced during an await, so several steps compare the
 * entry they hold with the one in the map before they act.
 */
import type {
  DiscoveredMcpTool,
  McpConnectionState,
  McpErrorStatus,
  McpServerConfig,
  McpToolRecord,
} from '../../window-bridge/mcp-servers.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import {
  AbortedError,
  ArgumentsRefusedError,
  CircuitOpenError,
  RateLimitedError,
  readFailure,
  TokenRefusedError,
} from './mcp-errors.ts'
import { CALL_TIMEOUT_MS, McpSession, REQUEST_TIMEOUT_ERROR } from './mcp-session.ts'
import { classifyMcpError, describeFailure, SIGN_IN_REQUIRED } from './status/classify-mcp-error.ts'
import type { McpServerStatuses } from './status/mcp-server-statuses.ts'
import { type RetryPolicy, withRetry } from './status/with-retry.ts'
import type { CreateMcpTransport } from './transports/mcp-transport.ts'

/** How `callTool` tells that the server gave no answer. */
export type McpToolError = {
  isError: true
  /**
   * 'TIMEOUT' needs the exact timeout message. 'JSONRPC_ERROR' takes the other failures of a
   * request that was sent, a lost connection or the caller's own abort included.
   */
  code: 'NOT_CONNECTED' | 'CIRCUIT_OPEN' | 'TOOL_NOT_FOUND' | 'TIMEOUT' | 'JSONRPC_ERROR'
  message: string
}

const MAX_FAILURES = 3
const FAILURES_WITHIN_MS = 60_000
const CIRCUIT_OPEN_MS = 300_000
const RECONNECT_DELAY_MS = 1_000
/**
 * Announcements of changed tools that follow each other within this time lead to one `tools/list`.
 */
const TOOL_REFRESH_DELAY_MS = 200
/** They are sent a message where they only give out a stream. */
const REFUSALS_OF_OLDER_SERVERS = [400, 404, 405]

/**
 * What is known of one session. A new attempt builds a new entry, so failures counted for an
 * earlier session do not carry over. `circuitTimer` holds either the end of the open circuit or a
 * planned reconnect, so clearing it stops whichever is pending.
 */
type Server = {
  config: McpServerConfig
  session: McpSession
  state: McpConnectionState
  tools: McpToolRecord[]
  /** When the calls since the last good one have failed. */
  failedAt: number[]
  circuitOpenUntil: number
  connectedAt: number
  lastUsedAt: number
  circuitTimer?: NodeJS.Timeout
  refreshTimer?: NodeJS.Timeout
}

/** The attempts to connect one server. */
type ConnectRun = { attempts: Promise<void>; isEnded: boolean; controller: AbortController }

type Dependencies = {
  createTransport: CreateMcpTransport
  statuses: McpServerStatuses
  retryPolicy?: RetryPolicy
  now: () => number
  log: (message: string) => void
}

/** The connections to all MCP servers of the user. A server that fails again and again is left alone for a while. */
export class McpClient {
  readonly #dependencies: Dependencies
  readonly #servers = new Map<string, Server>()
  readonly #runs = new Map<string, ConnectRun>()
  readonly #listeners = new Set<(tools: DiscoveredMcpTool[]) => void>()
  /**
   * Shared by all sessions, so no two requests of this client carry the same id, whichever server
   * they go to.
   */
  #lastRequestId = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Returns at once for a server that is connected, and joins an attempt under way. */
  async connect(serverId: string, config: McpServerConfig): Promise<void> {
    // The order of these checks matters: a connected server needs nothing, an attempt under way is
    // shared, and an open circuit refuses. While a run waits for its next attempt the failed entry
    // is gone from `#servers`, so a call at that time starts a new run, and the reports of the
    // earlier one are dropped from then on.
    const server = this.#servers.get(serverId)
    if (server?.state === 'connected') return
    const run = this.#runs.get(serverId)
    if (run && server?.state === 'connecting') return run.attempts
    if (server && server.circuitOpenUntil > this.#dependencies.now()) {
      throw new CircuitOpenError(server.circuitOpenUntil)
    }
    return this.#startRun(serverId, config)
  }

  /** Also ends the attempts to connect it. */
  async disconnect(serverId: string): Promise<void> {
    const run = this.#runs.get(serverId)
    if (run) {
      // Set before the session is closed, so that the attempt which fails because of it throws an
      // `AbortedError` and not the error of the closed session. With the run out of `#runs`, its
      // later reports change no status.
      run.isEnded = true
      run.controller.abort()
      this.#runs.delete(serverId)
    }
    const server = this.#servers.get(serverId)
    if (!run && !server) return
    // Removed before the session closes: whatever the session still announces finds no entry in
    // `#withServer` and is dropped, so this close is not taken for an unexpected one. Listeners
    // and status are told at once, and only then is the close awaited.
    this.#servers.delete(serverId)
    const closed = server && this.#close(serverId, server, 'disconnected')
    this.#notifyListeners()
    this.#updateStatus(serverId, {
      status: 'not-connected',
      toolCount: 0,
      retryCount: 0,
      nextRetryAt: null,
      error: null,
    })
    await closed
  }

  /** Whatever connects meanwhile is closed as well. */
  async closeAll(): Promise<void> {
    // A connect may begin while the others are being closed, so the maps are read again until both
    // are empty.
    while (this.#servers.size > 0 || this.#runs.size > 0) {
      const ids = new Set([...this.#servers.keys(), ...this.#runs.keys()])
      await Promise.all([...ids].map((serverId) => this.disconnect(serverId)))
    }
  }

  /** Asks the server anew. */
  async discoverTools(serverId: string): Promise<McpToolRecord[]> {
    const server = this.#servers.get(serverId)
    if (!server) throw new Error(`Unknown MCP server: ${serverId}`)
    // If the request fails, the error goes to the caller and the earlier list stays in place.
    server.tools = await server.session.listTools()
    this.#notifyListeners()
    return server.tools
  }

  /** Of the servers that are connected; the one used last comes first. */
  getAllDiscoveredTools(): DiscoveredMcpTool[] {
    // A server that was never used has `lastUsedAt` 0 and comes after the used ones, in the order
    // of connecting. With A connected at 100, C at 150 and B at 200, and only B used, at 500, the
    // order is B, A, C.
    return [...this.#servers]
      .filter(([, { state }]) => state === 'connected')
      .sort(([, a], [, b]) => b.lastUsedAt - a.lastUsedAt || a.connectedAt - b.connectedAt)
      .flatMap(([serverId, { tools }]) => tools.map((tool) => ({ serverId, tool })))
  }

  getConnectionState(serverId: string): McpConnectionState {
    return this.#servers.get(serverId)?.state ?? 'disconnected'
  }

  /** Resolves when no call of the server is under way. */
  async whenIdle(serverId: string): Promise<void> {
    await this.#servers.get(serverId)?.session.whenIdle()
  }

  /** Never fails: the server's own result, which may say `isError` too, or an `McpToolError`. */
  async callTool(
    serverId: string,
    toolName: string,
    args: object,
    signal?: AbortSignal,
  ): Promise<Record<string, unknown> | McpToolError> {
    const server = this.#servers.get(serverId)
    if (!server) return failed('NOT_CONNECTED', `Unknown MCP server: ${serverId}`)
    const { state } = server
    // `#countFailure` is the one place that sets 'error', so this state means an open circuit.
    if (state === 'error') return failed('CIRCUIT_OPEN', `MCP server ${serverId} circuit open`)
    if (state !== 'connected') return failed('NOT_CONNECTED', `MCP server ${serverId} not connected (state=${state})`)
    if (!server.tools.some(({ name }) => name === toolName)) {
      return failed('TOOL_NOT_FOUND', `Tool ${toolName} not found on server ${serverId}`)
    }
    try {
      const call = { name: toolName, arguments: args }
      const result = await server.session.request('tools/call', call, { signal, timeoutMs: CALL_TIMEOUT_MS })
      server.lastUsedAt = this.#dependencies.now()
      // One answer wipes the count, even a result that says `isError`, because the server did
      // respond.
      server.failedAt = []
      return isRecord(result) ? result : { result }
    } catch (error) {
      // Neither branch holds up the answer. An abort by the caller and a refused call say nothing
      // about the server's health and are not counted.
      if (error instanceof TokenRefusedError) this.#requireSignIn(serverId, server)
      else if (!signal?.aborted && !isRefusedCall(error)) this.#countFailure(serverId, server)
      const message = readFailure(error)
      return failed(message === REQUEST_TIMEOUT_ERROR ? 'TIMEOUT' : 'JSONRPC_ERROR', message)
    }
  }

  /** Called with all tools after every change. Answers the function that unsubscribes. */
  onToolsChanged(listener: (tools: DiscoveredMcpTool[]) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  // ---- connecting

  #startRun(serverId: string, config: McpServerConfig): Promise<void> {
    const controller = new AbortController()
    const run: ConnectRun = { attempts: Promise.resolve(), isEnded: false, controller }
    // Stored before the attempts begin, because `report` ignores a run that is not the one in
    // `#runs`; otherwise the first 'connecting' status would be lost. The resolved promise in
    // `attempts` only fills the field until the next line.
    this.#runs.set(serverId, run)
    run.attempts = this.#connectWithRetries(serverId, config, run)
    return run.attempts
  }

  async #connectWithRetries(serverId: string, config: McpServerConfig, run: ConnectRun) {
    const { statuses, retryPolicy, now, log } = this.#dependencies
    const { controller } = run
    // Speaks only for the current run, so a replaced or ended one cannot overwrite a newer status.
    // The patch comes last and may replace 'connecting', as the failure report below does.
    const report = (patch: Partial<Parameters<McpServerStatuses['updateMcpStatus']>[1]>) => {
      if (this.#runs.get(serverId) === run) this.#updateStatus(serverId, { status: 'connecting', ...patch })
    }
    report({ retryCount: 0, attemptedNow: true, error: null, nextRetryAt: null })
    statuses.registerMcpRetryController(serverId, controller)
    try {
      await withRetry(
        async (attempt) => {
          // The first attempt has number 0 and was already reported above.
          if (attempt > 0) report({ retryCount: attempt, attemptedNow: true, nextRetryAt: null })
          await this.#attemptEitherWay(serverId, config, run)
        },
        {
          classify: classifyMcpError,
          policy: retryPolicy,
          signal: controller.signal,
          onRetryScheduled: (attempt, delayMs, error) => {
            const number = attempt + 1
            log(`connect retry scheduled serverId=${serverId} attempt=${number} delay=${delayMs}ms code=${error.code}`)
            report({ retryCount: number, nextRetryAt: now() + delayMs, error })
          },
        },
      )
    } catch (error) {
      // Must come before the `finally` block, which takes the run out of `#runs` and would silence
      // this report.
      report({ status: 'error', error: describeConnectFailure(error), nextRetryAt: null, attemptedNow: true })
      throw error
    } finally {
      statuses.releaseMcpRetryController(serverId, controller)
      // A newer run may have taken the place, and its entry has to stay.
      if (this.#runs.get(serverId) === run) this.#runs.delete(serverId)
    }
  }

  /** Nobody can tell from an address whether its server only knows the older way by HTTP. */
  async #attemptEitherWay(serverId: string, config: McpServerConfig, run: ConnectRun) {
    try {
      await this.#attemptConnect(serverId, config, run)
    } catch (error) {
      // An error without an HTTP status counts as 0, which is not in the list, so a network
      // failure does not lead to a second try. After a 404 the same address is tried with 'sse';
      // if that fails too, the 404 is thrown, unless the second try was aborted or its token
      // refused. Once 'sse' works, the stored config names it, and automatic reconnects go
      // straight to it.
      const { httpStatus = 0 } = classifyMcpError(error).status
      if (config.transport !== 'streamable-http' || !REFUSALS_OF_OLDER_SERVERS.includes(httpStatus)) throw error
      await this.#attemptConnect(serverId, { ...config, transport: 'sse' }, run).catch((olderError) => {
        throw olderError instanceof AbortedError || olderError instanceof TokenRefusedError ? olderError : error
      })
    }
  }

  async #attemptConnect(serverId: string, config: McpServerConfig, run: ConnectRun) {
    const { now, log } = this.#dependencies
    const earlier = this.#servers.get(serverId)
    // Also stops the earlier entry's timers, so a planned reconnect does not fire into this
    // attempt.
    if (earlier) await this.#close(serverId, earlier, 'disconnected')
    // A newer run may have begun meanwhile, and would lose sight of a session that this one opens.
    if (run.controller.signal.aborted) throw new AbortedError()

    const server: Server = {
      config,
      session: this.#openSession(serverId, config),
      state: 'connecting',
      tools: [],
      failedAt: [],
      circuitOpenUntil: 0,
      connectedAt: 0,
      lastUsedAt: 0,
    }
    // Stored before the tools are asked for, so that `connect` can join the attempt, `disconnect`
    // can close the session, and a closing transport finds its entry.
    this.#servers.set(serverId, server)
    try {
      server.tools = await server.session.listTools()
    } catch (error) {
      log(`connect attempt failed serverId=${serverId}: ${describeFailure(error)}`)
      // `disconnect` may already have removed the entry, or another attempt may have put its own
      // there, which must not be deleted.
      if (this.#servers.get(serverId) === server) this.#servers.delete(serverId)
      await this.#close(serverId, server, describeFailure(error))
      throw run.isEnded ? new AbortedError() : error
    }
    server.state = 'connected'
    server.connectedAt = now()
    const toolCount = server.tools.length
    log(`connected serverId=${serverId} tools=${toolCount}`)
    this.#updateStatus(serverId, { status: 'connected', toolCount, connectedAt: server.connectedAt })
    this.#notifyListeners()
  }

  #openSession(serverId: string, config: McpServerConfig): McpSession {
    const { createTransport, log } = this.#dependencies
    const session: McpSession = new McpSession({
      openTransport: (handlers) => createTransport(config, handlers),
      nextRequestId: () => `${++this.#lastRequestId}`,
      onToolsChanged: () =>
        this.#withServer(serverId, session, (server) => this.#scheduleToolRefresh(serverId, server)),
      onClose: () => this.#withServer(serverId, session, (server) => this.#handleClose(serverId, server)),
      log: (message) => log(`${message} serverId=${serverId}`),
    })
    return session
  }

  /** What an earlier session still has to say no longer counts. */
  #withServer(serverId: string, session: McpSession, act: (server: Server) => void) {
    const server = this.#servers.get(serverId)
    if (server?.session === session) act(server)
  }

  // ---- while connected

  #scheduleToolRefresh(serverId: string, server: Server) {
    // Each announcement restarts the wait. The state is checked again after the answer, because a
    // circuit that opened meanwhile would otherwise be shown as 'connected'.
    clearTimeout(server.refreshTimer)
    server.refreshTimer = setTimeout(async () => {
      try {
        const { length: toolCount } = await this.discoverTools(serverId)
        if (server.state === 'connected') this.#updateStatus(serverId, { status: 'connected', toolCount })
      } catch (error) {
        this.#dependencies.log(`tools/list refresh failed serverId=${serverId}: ${describeFailure(error)}`)
      }
    }, TOOL_REFRESH_DELAY_MS)
  }

  /** As long as it counted as connected, the user would not be offered to sign in. */
  async #requireSignIn(serverId: string, server: Server) {
    await server.session.whenIdle() // other calls may still be answered
    // Several calls may be refused at once and all wait here; the first to go on disconnects, and
    // the others find the entry gone.
    if (this.#servers.get(serverId) !== server) return
    // Not awaited yet: `disconnect` writes 'not-connected' before its first await, so the status
    // on the next line replaces it. Writing that status only after the close could overwrite one
    // from a new connect.
    const closed = this.disconnect(serverId)
    this.#updateStatus(serverId, { status: 'error', error: SIGN_IN_REQUIRED })
    await closed
  }

  #countFailure(serverId: string, server: Server) {
    const { now, log } = this.#dependencies
    // Keeps the last three times and compares the oldest with now. Failures at 0, 50_000 and
    // 70_000 span 70 seconds and change nothing; one more at 90_000 leaves 50_000, 70_000 and
    // 90_000, which span 40 seconds, and the circuit opens. Calls that fail after that find the
    // state changed and do not prolong it.
    server.failedAt = [...server.failedAt, now()].slice(-MAX_FAILURES)
    const isRepeated = server.failedAt.length === MAX_FAILURES && now() - server.failedAt[0]! <= FAILURES_WITHIN_MS
    if (!isRepeated || server.state !== 'connected') return

    const openUntil = now() + CIRCUIT_OPEN_MS
    // The session stays open, but its tools drop out of `getAllDiscoveredTools`, which is why the
    // listeners are told below. The next attempt to connect closes it.
    server.state = 'error'
    server.circuitOpenUntil = openUntil
    log(`circuit tripped serverId=${serverId} openUntil=${new Date(openUntil).toISOString()}`)
    const time = new Date(openUntil).toLocaleTimeString()
    this.#updateStatus(serverId, {
      status: 'error',
      nextRetryAt: openUntil,
      error: {
        code: 'circuit-open',
        message: `MCP circuit open until ${time} — too many recent failures`,
        isRetryable: true,
      },
    })
    server.circuitTimer = setTimeout(() => this.#closeCircuit(serverId, server), CIRCUIT_OPEN_MS)
    this.#notifyListeners()
  }

  /** The server is free to be used again, and a moment later it is connected anew. */
  #closeCircuit(serverId: string, server: Server) {
    const { log } = this.#dependencies
    // `circuitOpenUntil` has to be 0 before the reconnect, since `connect` refuses as long as it
    // lies ahead.
    Object.assign(server, { state: 'disconnected', circuitOpenUntil: 0, failedAt: [] })
    log(`circuit reset serverId=${serverId}`)
    this.#updateStatus(serverId, { status: 'not-connected', error: null, nextRetryAt: null, retryCount: 0 })
    this.#reconnectLater(serverId, server, RECONNECT_DELAY_MS)
  }

  #reconnectLater(serverId: string, server: Server, delayMs: number) {
    server.circuitTimer = setTimeout(() => {
      // Goes through `connect`, so it does nothing if the server is connected by then.
      this.connect(serverId, server.config).catch((error) =>
        this.#dependencies.log(`reconnect failed serverId=${serverId}: ${describeFailure(error)}`),
      )
    }, delayMs)
  }

  #handleClose(serverId: string, server: Server) {
    this.#dependencies.log(`transport closed serverId=${serverId}`)
    clearTimers(server)
    // Read before the state is overwritten. During an attempt `#attemptConnect` removes the entry
    // and its run reports the failure; a second report here would get in the way of the retries.
    const wasConnecting = server.state === 'connecting'
    Object.assign(server, { state: 'disconnected', tools: [], circuitOpenUntil: 0 })
    if (wasConnecting) return // the attempt fails and says so
    this.#notifyListeners()
    const error = { code: 'transport-closed', message: 'MCP transport closed unexpectedly', isRetryable: true } as const
    this.#updateStatus(serverId, { status: 'error', error, toolCount: 0 })
    // The network may only have been away for longer than the transport waits. A program that has ended is not started again.
    if (server.config.transport !== 'stdio') this.#reconnectLater(serverId, server, CIRCUIT_OPEN_MS)
  }

  async #close(serverId: string, server: Server, reason: string) {
    clearTimers(server)
    server.state = 'disconnected'
    try {
      // A failing close is only logged, so `disconnect`, `closeAll` and a new attempt go on
      // regardless.
      await server.session.close(reason)
    } catch (error) {
      this.#dependencies.log(`transport.close error serverId=${serverId}: ${describeFailure(error)}`)
    }
  }

  #updateStatus(...args: Parameters<McpServerStatuses['updateMcpStatus']>) {
    this.#dependencies.statuses.updateMcpStatus(...args)
  }

  #notifyListeners() {
    const tools = this.getAllDiscoveredTools()
    for (const listener of this.#listeners) {
      // An error in one listener must neither keep the others from hearing of the change nor fail
      // the connect or disconnect that caused it.
      try {
        listener(tools)
      } catch (error) {
        this.#dependencies.log(`toolsChanged callback error: ${describeFailure(error)}`)
      }
    }
  }
}

function clearTimers({ circuitTimer, refreshTimer }: Server) {
  clearTimeout(circuitTimer)
  clearTimeout(refreshTimer)
}

/** Called wrongly, or too often, a server works all the same. */
function isRefusedCall(error: unknown): boolean {
  return error instanceof ArgumentsRefusedError || (error instanceof RateLimitedError && error.httpStatus === 429)
}

function describeConnectFailure(error: unknown): McpErrorStatus {
  // Handled before the classification, so that a called-off connect is reported as such and may be
  // tried again.
  if (error instanceof AbortedError) return { code: 'unknown', message: 'Connect aborted', isRetryable: true }
  return classifyMcpError(error).status
}

function failed(code: McpToolError['code'], message: string): McpToolError {
  return { isError: true, code, message }
}
