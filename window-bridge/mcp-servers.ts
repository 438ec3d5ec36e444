/** MCP servers that the user added. Their tools serve every model. */
import type { Result } from './result.ts'

/** How to reach a server: a program of this computer, or an address. */
export type McpServerConfig = McpProgram | McpAddress

export type McpProgram = {
  transport: 'stdio'
  command: string
  args?: string[]
  /** Laid over the app's own environment. */
  env?: Record<string, string>
  cwd?: string
}

export type McpAddress = {
  transport: 'sse' | 'streamable-http'
  url: string
  headers?: Record<string, string>
  /** Sent as bearer token. */
  authToken?: string
  /** An https page for the browser after a sign-in. */
  postAuthRedirectUrl?: string | null
}

/** `error` while the server is left alone after repeated failures. */
export type McpConnectionState = 'connecting' | 'connected' | 'error' | 'disconnected'

/** As the server lists it. */
export type McpToolRecord = { name: string; title?: string; description?: string; inputSchema?: unknown }
export type DiscoveredMcpTool = { serverId: string; tool: McpToolRecord }

export type McpServerStatus = {
  serverId: string
  status: 'connecting' | 'authenticating' | 'connected' | 'error' | 'not-connected'
  retryCount: number
  toolCount?: number
  connectedAt?: number
  lastAttemptAt?: number
  nextRetryAt?: number
  error?: McpErrorStatus
}

export type McpErrorStatus = {
  code:
    | 'timeout'
    | 'endpoint-404'
    | 'auth-required'
    | 'endpoint-4xx'
    | 'endpoint-5xx'
    | 'offline'
    | 'network'
    | 'protocol'
    | 'transport-closed'
    | 'circuit-open'
    | 'unknown'
  /** For the user. */
  message: string
  isRetryable: boolean
  httpStatus?: number
}

/** How a sign-in to a server goes on. */
export type McpAuthEvent = {
  serverId: string
  phase: 'required' | 'browser-open' | 'awaiting-code' | 'exchanging' | 'complete' | 'error' | 'refreshing' | 'decrypt'
  error?: string
}

export type CustomMcpServer = {
  id: string
  name: string
  /** Pages get its origin only. */
  url: string
  transport: McpAddress['transport']
  /** As given; nothing uses it. */
  oauthClientId: string | null
  /** Sent as bearer token; null for pages. */
  oauthClientSecret: string | null
  iconUrl: string | null
  addedAt: number
}

export type NewCustomMcpServer = Pick<CustomMcpServer, 'name' | 'url'> &
  Partial<Pick<CustomMcpServer, 'transport' | 'oauthClientId' | 'oauthClientSecret'>>
export type CustomMcpServerItem = CustomMcpServer & { connected: boolean; toolCount: number }
export type McpAddResult = Result<{
  server: CustomMcpServer
  toolCount: number
  toolNames: string[]
  /** The address was stored already. */
  duplicate?: true
}>

/** A known service with an MCP server. */
export type FeaturedMcpConnector = {
  id: string
  name: string
  description: string
  logoUrl: string | null
  /** Tells how to get access. */
  setupUrl: string
  /** Where all users reach it; without one, the service gives each user an address. */
  directMcpUrl: string | null
  /** For the browser after the sign-in. */
  postConnectUrl: string | null
  mcpUrlExample: string
  mcpUrlHelp: string
  helpDocUrl: string
}
/** `pattern` and `flags` make the regular expression of its addresses. */
export type FeaturedMcpConnectorItem = FeaturedMcpConnector & {
  pattern: string
  flags: string
  connected: boolean
  toolCount: number
  /** Of the stored server; null when the user has not added it. */
  customMcpId: string | null
}

export type McpSelfTestResult = {
  serverId: string
  ok: boolean
  connectMs: number
  listToolsMs: number
  teardownMs: number
  toolsSample: string[]
  totalTools: number
  /** After the test, which disconnects the server. */
  status: McpServerStatus | null
  error?: { code: 'self-test-failed'; message: string }
}

export type McpServerRequests = {
  'tarvio:mcp-connect': (serverId: string, config: McpServerConfig) => Result<{ state: McpConnectionState }>
  'tarvio:mcp-disconnect': (serverId: string) => Result
  'tarvio:mcp-forget-auth': (serverId: string) => Result
  'tarvio:mcp-list-tools': () => DiscoveredMcpTool[]
  'tarvio:mcp-get-state': (serverId: string) => McpConnectionState
  'tarvio:mcp-status-list': () => McpServerStatus[]
  'tarvio:mcp-status-get': (serverId: string) => McpServerStatus | null
  /** `pending` when attempts under way were called off instead. */
  'tarvio:mcp-retry': (
    serverId: string,
  ) => Result<{ pending: true } | { status: McpServerStatus | null; toolCount: number }>
  'tarvio:mcp-self-test': (serverId: string) => Result<{ result: McpSelfTestResult }>
  'tarvio:custom-mcp-add': (server: NewCustomMcpServer) => McpAddResult
  'tarvio:custom-mcp-delete': (serverId: string) => Result
  'tarvio:custom-mcp-list': () => CustomMcpServerItem[]
  'tarvio:featured-list': () => FeaturedMcpConnectorItem[]
  'tarvio:featured-open-setup': (id: string) => Result
  'tarvio:featured-add': (request: { id: string; mcpUrl?: string }) => McpAddResult
  /** The names of the tools. */
  'dori:test-mcp-server': (server: { url: string; headers?: Record<string, string> | undefined }) => string[]
}

export type McpServerPushes = {
  'tarvio:mcp-status-changed': [server: McpServerStatus]
  'tarvio:mcp-auth-required': [event: McpAuthEvent]
  'tarvio:mcp-auth-progress': [event: McpAuthEvent]
  'tarvio:mcp-auth-complete': [event: McpAuthEvent]
  'tarvio:mcp-auth-error': [event: McpAuthEvent]
}
