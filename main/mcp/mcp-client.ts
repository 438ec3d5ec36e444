import type { McpConnectionState, McpServerConfig } from './server-config.ts'

/** As the server lists it. */
export type McpToolRecord = { name: string; title?: string; description?: string; inputSchema?: unknown }
export type DiscoveredMcpTool = { serverId: string; tool: McpToolRecord }

/** How `callTool` tells that the server gave no answer. */
export type McpToolError = {
  isError: true
  code: 'NOT_CONNECTED' | 'CIRCUIT_OPEN' | 'TOOL_NOT_FOUND' | 'TIMEOUT' | 'JSONRPC_ERROR'
  message: string
}

/** The connections to all MCP servers of the user. */
export interface McpClient {
  /** Returns at once for a server that is connected, and joins an attempt under way. */
  connect(serverId: string, config: McpServerConfig): Promise<void>
  disconnect(serverId: string): Promise<void>
  closeAll(): Promise<void>
  /** Asks the server anew. */
  discoverTools(serverId: string): Promise<McpToolRecord[]>
  /** Of the servers that are connected; the one used last comes first. */
  getAllDiscoveredTools(): DiscoveredMcpTool[]
  /** Never fails: the server's own result, which may say `isError` too, or an `McpToolError`. */
  callTool(serverId: string, toolName: string, args: object): Promise<Record<string, unknown> | McpToolError>
  getConnectionState(serverId: string): McpConnectionState
  /** Answers the function that unsubscribes. */
  onToolsChanged(run: (tools: DiscoveredMcpTool[]) => void): () => void
}
