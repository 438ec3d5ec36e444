import type { McpAddress, McpServerConfig } from '../../../window-bridge/mcp-servers.ts'
import { fetchFromServer } from './fetch-from-server.ts'
import { ADDRESS_ERROR, isServerAddress } from './http-messages.ts'
import type { JsonRpcMessage } from './json-rpc.ts'
import { SSETransport } from './sse-transport.ts'
import { StdioTransport } from './stdio-transport.ts'
import { StreamableHTTPTransport } from './streamable-http-transport.ts'

/** Moves messages to a server and back, and does nothing else. */
export interface McpTransport {
  /**
   * Resolves when the message is written, or its request answered. Fails with `SessionExpiredError` when the server has forgotten
   * what was said before; "initialize" then begins anew.
   */
  send(message: JsonRpcMessage, timeoutMs?: number): Promise<void>
  /** The version that the server has chosen, for the requests that follow. */
  setProtocolVersion?(version: string): void
  /** For what the server has to say between the requests. Called once its session has begun. */
  startServerStream?(): void
  /** Its handlers hear nothing any more. */
  close(): Promise<void>
}

export type TransportHandlers = {
  onMessage(message: JsonRpcMessage): void
  /** The transport has ended by itself and is of no more use. */
  onClose(): void
}

export type TransportServices = {
  fetch: typeof fetch
  environment: NodeJS.ProcessEnv
  log: (tag: string, message: string) => void
}

export type CreateMcpTransport = (config: McpServerConfig, handlers: TransportHandlers) => McpTransport

export function createMcpTransport(
  config: McpServerConfig,
  handlers: TransportHandlers,
  services: TransportServices,
): McpTransport {
  if (config.transport !== 'stdio' && !isServerAddress(config.url)) throw new Error(ADDRESS_ERROR)
  switch (config.transport) {
    case 'stdio':
      if (!config.command) throw new Error('stdio transport requires a command')
      return new StdioTransport(config, handlers, services)
    case 'sse':
      return new SSETransport(config.url, buildMcpAuthHeaders(config), handlers, withCare(config, services))
    case 'streamable-http':
      return new StreamableHTTPTransport(config.url, buildMcpAuthHeaders(config), handlers, withCare(config, services))
    default:
      throw new Error(`Unknown MCP transport: ${(config as { transport: unknown }).transport}`)
  }
}

function withCare({ url, headers = {}, authToken = '' }: McpAddress, services: TransportServices): TransportServices {
  const given = Object.values(headers).map((value) => value.replace(/^(Bearer|Basic) /i, ''))
  const keys = [...given, authToken, ...new URL(url).searchParams.values()]
  return { ...services, fetch: fetchFromServer(services.fetch, keys, given.length > 0 || authToken !== '') }
}

function buildMcpAuthHeaders({ headers, authToken }: McpAddress): Headers {
  const all = new Headers(headers)
  // Many services show the whole header to be copied.
  if (authToken) all.set('Authorization', `Bearer ${authToken.replace(/^Bearer\s+/i, '')}`)
  return all
}
