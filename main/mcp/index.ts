/** What other subsystems use of the MCP servers that the user or a section has added. */

export type { CustomMcpServer, DiscoveredMcpTool, McpServerConfig } from '../../window-bridge/mcp-servers.ts'
export { mcpToolsToChatTools, readMcpToolParameters } from './chat-tools.ts'
export { CustomMcpServerStore } from './custom-servers/custom-mcp-server-store.ts'
export { CustomMcpServers, toPublicCustomMcpServer } from './custom-servers/custom-mcp-servers.ts'
export { McpConnectionPrefs } from './custom-servers/mcp-connection-prefs.ts'
export { McpClient, type McpToolError } from './mcp-client.ts'
export { userMcpTools } from './section-servers/agent-tools.ts'
export { SectionMcpTools } from './section-servers/section-mcp-tools.ts'
export { McpOAuthManager } from './sign-in/mcp-oauth-manager.ts'
export { McpServerStatuses } from './status/mcp-server-statuses.ts'
export { buildMcpToolName } from './tool-names.ts'
export { type CreateMcpTransport, createMcpTransport } from './transports/mcp-transport.ts'
