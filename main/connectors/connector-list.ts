import { CONNECTOR_CATALOG, type ConnectorDefinition } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { isOnPrivateHost, siteIconAddress } from '../app/site-icons.ts'
import type { CustomMcpServer, CustomMcpServerStore, McpClient } from '../mcp/index.ts'
import type { ConnectorHealthDaemon } from './connector-health-daemon.ts'
import type { ConnectorManager } from './connector-manager.ts'

type Dependencies = {
  connectorManager: Pick<ConnectorManager, 'listPublicStates'>
  healthDaemon: Pick<ConnectorHealthDaemon, 'getHealth'>
  mcpClient: Pick<McpClient, 'getConnectionState' | 'getAllDiscoveredTools'>
  customMcpServerStore: Pick<CustomMcpServerStore, 'list'>
  catalog?: readonly ConnectorDefinition[]
}

/** What the pages show as connectors: first the services that Tarvio connects itself, then the user's own MCP servers. */
export function buildConnectorStateList(dependencies: Dependencies): ConnectorState[] {
  const { connectorManager, healthDaemon, mcpClient, customMcpServerStore, catalog = CONNECTOR_CATALOG } = dependencies
  const tools = mcpClient.getAllDiscoveredTools()
  const describeConnection = (id: string) => ({
    mcpState: mcpClient.getConnectionState(id),
    mcpToolCount: tools.filter(({ serverId }) => serverId === id).length,
  })
  const services = connectorManager.listPublicStates().map((state) => {
    const { state: health, lastError: healthError } = healthDaemon.getHealth(state.id)
    const hasServer = catalog.some(({ id, mcpServerUrl }) => id === state.id && mcpServerUrl)
    return { ...state, health, ...(healthError && { healthError }), ...(hasServer && describeConnection(state.id)) }
  })
  const servers = customMcpServerStore.list().map((server): ConnectorState => {
    const connection = describeConnection(server.id)
    return {
      id: server.id,
      connected: connection.mcpState === 'connected',
      accessToken: null,
      refreshToken: null,
      connectedAt: server.addedAt,
      tokenExpiresAt: null,
      displayName: server.name,
      iconUrl: findIcon(server),
      ...connection,
    }
  })
  return [...services, ...servers]
}

function findIcon({ iconUrl, url }: CustomMcpServer): string | null {
  return isOnPrivateHost(url) ? null : (iconUrl ?? siteIconAddress(url))
}
