/*
 * Gives agents a lasting connection to one server. `open` tries each transport in turn and keeps
 * the first client whose session begins; if both fail, the error names both reasons. Listing and
 * calling go through `#liveSession`, which swaps an ended session for a new one, so only the
 * session changes while the client and its tools stay in use.
 */
import type { McpAddress, McpToolRecord } from '../../../window-bridge/mcp-servers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { MAY_BE_DONE } from '../../unanswered-act.ts'
import { readFailure } from '../mcp-errors.ts'
import { CALL_TIMEOUT_MS, McpSession, REQUEST_TIMEOUT_ERROR } from '../mcp-session.ts'
import type { CreateMcpTransport } from '../transports/mcp-transport.ts'

const REQUEST_TIMEOUT_MS = 20_000
/** For an answer that comes on the stream of the older transport. */
const STREAMED_ANSWER_TIMEOUT_MS = 30_000

export type SectionServerAddress = { name: string; url: string; headers: Record<string, string> }

export type AgentMcpClientDependencies = {
  createTransport: CreateMcpTransport
  /** Agents at work keep the tools that they began with. */
  onToolsChanged?: () => void
  log: (message: string) => void
}

/** The agents' connection to one server. A connection that has ended is opened again by the next request. */
export class AgentMcpClient {
  readonly #config: McpAddress
  readonly #dependencies: AgentMcpClientDependencies
  #session: McpSession
  /**
   * Belongs to the client and not to a session, so a replaced session goes on counting where the
   * last one stopped.
   */
  #lastRequestId = 0

  private constructor(config: McpAddress, dependencies: AgentMcpClientDependencies) {
    this.#config = config
    this.#dependencies = dependencies
    this.#session = this.#openSession()
  }

  /** By the newer transport, else by the older one. */
  static async open(server: SectionServerAddress, dependencies: AgentMcpClientDependencies): Promise<AgentMcpClient> {
    const { url, headers } = server
    const failures: string[] = []
    // The order counts: the error below reads `failures[0]` as Streamable HTTP and `failures[1]`
    // as SSE.
    for (const transport of ['streamable-http', 'sse'] as const) {
      const client = new AgentMcpClient({ transport, url, headers }, dependencies)
      try {
        await client.#session.begin()
        return client
      } catch (error) {
        failures.push(readFailure(error))
        await client.close()
      }
    }
    throw new Error(
      `MCP connection failed using both Streamable HTTP and legacy HTTP+SSE transports. Streamable HTTP: ${failures[0]}. Legacy HTTP+SSE: ${failures[1]}.`,
    )
  }

  listTools(): Promise<McpToolRecord[]> {
    return this.#liveSession().listTools()
  }

  async callTool(name: string, args: object, signal: AbortSignal): Promise<unknown> {
    // Other requests, the handshake and `tools/list` among them, get the 20 seconds of
    // `REQUEST_TIMEOUT_MS`.
    const timeoutMs = this.#config.transport === 'sse' ? STREAMED_ANSWER_TIMEOUT_MS : CALL_TIMEOUT_MS
    try {
      return await this.#liveSession().request('tools/call', { name, arguments: args }, { signal, timeoutMs })
    } catch (error) {
      // The session marks a timeout by this text alone, so both must use the same constant. Other
      // errors, such as an abort, go on unchanged.
      if (errorMessage(error) !== REQUEST_TIMEOUT_ERROR) throw error
      throw new Error(`Timed out waiting for MCP response to "tools/call". ${MAY_BE_DONE}`)
    }
  }

  /** Resolves when no request is under way. */
  whenIdle(): Promise<void> {
    return this.#session.whenIdle()
  }

  async close(): Promise<void> {
    await this.#session.close('MCP connection closed')
  }

  #liveSession(): McpSession {
    // Opens only the transport: the new session shakes hands in its first `request`, which awaits
    // `begin`.
    if (this.#session.isClosed) this.#session = this.#openSession()
    return this.#session
  }

  #openSession(): McpSession {
    const { createTransport, onToolsChanged = () => {}, log } = this.#dependencies
    return new McpSession({
      openTransport: (handlers) => createTransport(this.#config, handlers),
      nextRequestId: () => `${++this.#lastRequestId}`,
      requestTimeoutMs: REQUEST_TIMEOUT_MS,
      onToolsChanged,
      // Nothing to do here, as `isClosed` is looked at before the next request.
      onClose() {},
      log,
    })
  }
}
