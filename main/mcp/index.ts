/** What other subsystems use of the MCP servers that the user or a section has added. */

export { type CustomMcpServer, CustomMcpServerStore } from './custom-servers/custom-mcp-server-store.ts'
export { CustomMcpServers, toPublicCustomMcpServer } from './custom-servers/custom-mcp-servers.ts'
export { McpConnectionPrefs } from './custom-servers/mcp-connection-prefs.ts'
export type { DiscoveredMcpTool, McpClient, McpToolError, McpToolRecord } from './mcp-client.ts'
export type { McpConnectionState, McpServerConfig } from './server-config.ts'
export type { McpOAuthManager } from './sign-in/mcp-oauth-manager.ts'
export { McpServerStatuses } from './status/mcp-server-statuses.ts'
export { buildMcpToolName } from './tool-names.ts'
