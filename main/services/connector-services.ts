/**
 * The services behind connected apps and MCP servers. They stand apart from `services.ts` because the coding CLIs start the
 * connectors MCP server with every run, and that needs these services and nothing else of the app.
 */
import type { PushToPages } from '../../window-bridge/messages.ts'
import type { Attempt } from '../app/attempt.ts'
import type {
  ConnectorHealthDaemon,
  ConnectorManager,
  ConnectorsService,
  CustomMcpServerStore,
  McpClient,
  McpConnectionPrefs,
  McpOAuthManager,
} from '../app/awaited-services.ts'
import { CustomMcpServers } from '../app/custom-mcp-servers.ts'
import { notBuiltYet } from '../not-built-yet.ts'

type Dependencies = { broadcastToWindows: PushToPages; attempt: Attempt; logMain: (message: string) => void }

export function createConnectorServices({ broadcastToWindows, attempt, logMain }: Dependencies) {
  const mcpClient = notBuiltYet<McpClient>('mcpClient')
  const mcpConnectionPrefs = notBuiltYet<McpConnectionPrefs>('mcpConnectionPrefs')
  const mcpOAuthManager = notBuiltYet<McpOAuthManager>('mcpOAuthManager')
  const connectorManager = notBuiltYet<ConnectorManager>('connectorManager')
  const connectorsService = notBuiltYet<ConnectorsService>('connectorsService')
  const healthDaemon = notBuiltYet<ConnectorHealthDaemon>('healthDaemon')
  const customMcpServerStore = notBuiltYet<CustomMcpServerStore>('customMcpServerStore')
  const customMcpServers = new CustomMcpServers({ customMcpServerStore, mcpClient, mcpOAuthManager, log: logMain })

  const broadcastConnectorStates = () => {
    attempt('broadcastConnectorStates send error', () =>
      broadcastToWindows('tarvio:connector-states-changed', connectorsService.listForPages()),
    )
  }

  const wire = (step: () => unknown) => attempt('[app] connector services not wired', step)
  wire(() => mcpClient.onToolsChanged(broadcastConnectorStates))
  wire(() => mcpClient.onMcpStatusChanged((status) => broadcastToWindows('tarvio:mcp-status-changed', status)))
  wire(() => mcpOAuthManager.onAuthEvent((event) => broadcastToWindows(authEventChannel(event.phase), event)))
  wire(() => healthDaemon.onChange(broadcastConnectorStates))
  wire(() => connectorsService.setHealthDaemon(healthDaemon))
  wire(() => connectorsService.setMcpClient(mcpClient))

  return {
    mcpClient,
    mcpConnectionPrefs,
    mcpOAuthManager,
    connectorManager,
    connectorsService,
    healthDaemon,
    customMcpServerStore,
    customMcpServers,
    broadcastConnectorStates,
  }
}

function authEventChannel(phase: string) {
  switch (phase) {
    case 'required':
      return 'tarvio:mcp-auth-required'
    case 'complete':
      return 'tarvio:mcp-auth-complete'
    case 'error':
      return 'tarvio:mcp-auth-error'
    default:
      return 'tarvio:mcp-auth-progress'
  }
}
