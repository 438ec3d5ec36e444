import { CONNECTOR_CATALOG, type ConnectorDefinition } from '../../window-bridge/connector-catalog.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { McpClient, McpConnectionPrefs, McpOAuthManager } from '../mcp/index.ts'
import type { ConnectorManager } from './connector-manager.ts'

type Dependencies = {
  connectorManager: Pick<ConnectorManager, 'ensureFreshAccessToken' | 'getPublicState'>
  mcpClient: Pick<McpClient, 'disconnect' | 'getAllDiscoveredTools'>
  mcpOAuthManager: Pick<McpOAuthManager, 'connectWithAuth'>
  mcpConnectionPrefs: Pick<McpConnectionPrefs, 'clearUserDisconnected' | 'shouldAutoReconnect' | 'markConnected'>
  getCurrentAccountId: () => string
  broadcastConnectorStates: () => void
  log: (message: string) => void
  catalog?: readonly ConnectorDefinition[]
}

/** For services that offer their tools by an MCP server of their own: whoever has the user's token may use it. */
export class ConnectorMcpLinks {
  readonly #dependencies: Dependencies
  readonly #pendingConnectorConnects = new Map<string, Promise<void>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Never rejects; calls made while one runs share its promise. */
  connectConnectorMcp(connectorId: string): Promise<void> {
    const { catalog = CONNECTOR_CATALOG } = this.#dependencies
    const connector = catalog.find(({ id }) => id === connectorId)
    if (!connector?.mcpServerUrl) return Promise.resolve()
    const pending = this.#pendingConnectorConnects.get(connectorId)
    if (pending) return pending
    const connect = this.#connect(connectorId, connector.mcpServerUrl, connector.mcpTransport).finally(() =>
      this.#pendingConnectorConnects.delete(connectorId),
    )
    this.#pendingConnectorConnects.set(connectorId, connect)
    return connect
  }

  async #connect(id: string, url: string, transport: ConnectorDefinition['mcpTransport'] = 'streamable-http') {
    const { connectorManager, mcpClient, mcpOAuthManager, mcpConnectionPrefs, ...others } = this.#dependencies
    const { getCurrentAccountId, broadcastConnectorStates, log } = others
    const account = getCurrentAccountId()
    const isWanted = () =>
      account === getCurrentAccountId() &&
      connectorManager.getPublicState(id)?.connected &&
      mcpConnectionPrefs.shouldAutoReconnect(id)
    try {
      mcpConnectionPrefs.clearUserDisconnected(id)
      const authToken = await connectorManager.ensureFreshAccessToken(id)
      if (!authToken || account !== getCurrentAccountId()) {
        return log(`[mcp] ${id}: no access token, skipping MCP connect`)
      }
      const connecting = mcpOAuthManager.connectWithAuth(id, { url, transport, authToken }, 'user')
      broadcastConnectorStates() // the pages show that it is on its way
      await connecting
      if (!isWanted()) {
        log(`[mcp] ${id}: post-condition failed, rolling back connect`)
        return await mcpClient.disconnect(id).catch(() => {})
      }
      mcpConnectionPrefs.markConnected(id)
      const tools = mcpClient.getAllDiscoveredTools().filter(({ serverId }) => serverId === id)
      log(`[mcp] ${id}: connected, tools=${tools.length}`)
    } catch (error) {
      log(`[mcp] ${id} connect failed: ${errorMessage(error)}`)
    } finally {
      broadcastConnectorStates()
    }
  }
}
