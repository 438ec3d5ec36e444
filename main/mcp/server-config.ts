/** How to reach an MCP server: a program of this computer, or an address. */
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
  transport: McpAddressTransport
  url: string
  headers?: Record<string, string>
  /** Sent as bearer token. */
  authToken?: string
  /** An https page for the browser after a sign-in. */
  postAuthRedirectUrl?: string | null
}

export type McpAddressTransport = 'sse' | 'streamable-http'

/** `error` while the server is left alone after repeated failures. */
export type McpConnectionState = 'connecting' | 'connected' | 'error' | 'disconnected'
