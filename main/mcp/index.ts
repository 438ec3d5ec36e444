/** What other subsystems use of the MCP servers that the user or a section has added. */

export { mcpToolsToChatTools } from './chat-tools.ts'
export { type CustomMcpServer, CustomMcpServerStore } from './custom-servers/custom-mcp-server-store.ts'
export { CustomMcpServers, toPublicCustomMcpServer } from './custom-servers/custom-mcp-servers.ts'
export { McpConnectionPrefs } from './custom-servers/mcp-connection-prefs.ts'
export { type DiscoveredMcpTool, McpClient, type McpToolError } from './mcp-client.ts'
export type { McpToolRecord } from './mcp-session.ts'
export type { McpConnectionState, McpServerConfig } from './server-config.ts'
export type { McpOAuthManager } from './sign-in/mcp-oauth-manager.ts'
export { McpServerStatuses } from './status/mcp-server-statuses.ts'
export { buildMcpToolName } from './tool-names.ts'
export { createMcpTransport } from './transports/mcp-transport.ts'
