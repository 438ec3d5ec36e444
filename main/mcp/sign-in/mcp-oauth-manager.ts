import type { McpAddress } from '../../../window-bridge/mcp-servers.ts'

/** Connects MCP servers that ask for a sign-in, and keeps their tokens fresh. */
export interface McpOAuthManager {
  /** Only what the user has just started may open a browser. Otherwise the server stands at `auth-required`. */
  connectWithAuth(serverId: string, config: McpAddress, startedBy: 'user' | 'app'): Promise<void>
  /** Also ends a sign-in of the server that is under way. */
  cancelRefreshTimer(serverId: string): void
  forget(serverId: string): void
  /** At an account switch and at quit. */
  shutdown(): void
}
