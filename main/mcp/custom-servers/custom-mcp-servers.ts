import type { CustomMcpServer } from '../../../window-bridge/mcp-servers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { McpClient } from '../mcp-client.ts'
import type { McpOAuthManager } from '../sign-in/mcp-oauth-manager.ts'
import type { CustomMcpServerStore } from './custom-mcp-server-store.ts'

type Dependencies = {
  customMcpServerStore: Pick<CustomMcpServerStore, 'list'>
  mcpClient: Pick<McpClient, 'getConnectionState' | 'getAllDiscoveredTools'>
  mcpOAuthManager: Pick<McpOAuthManager, 'connectWithAuth'>
  log: (message: string) => void
}

/** Connects the MCP servers that the user has added. */
export class CustomMcpServers {
  readonly #dependencies: Dependencies
  #hydration: Promise<void> | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Calls made while one runs share its promise. A server that cannot be reached is logged and left out. */
  hydrateCustomMcpServers(): Promise<void> {
    if (this.#hydration) return this.#hydration
    const hydration = this.#hydrate().finally(() => {
      if (this.#hydration === hydration) this.#hydration = null
    })
    this.#hydration = hydration
    return hydration
  }

  /** The next account has servers of its own. */
  leaveAccount(): void {
    this.#hydration = null
  }

  /** Answers how many tools the server offers. */
  async connectCustomMcpServer(server: CustomMcpServer, startedBy: 'user' | 'app'): Promise<number> {
    const { mcpClient, mcpOAuthManager } = this.#dependencies
    if (mcpClient.getConnectionState(server.id) !== 'connected') {
      const { url, transport, oauthClientSecret } = server
      const config = { url, transport, ...(oauthClientSecret && { authToken: oauthClientSecret }) }
      await mcpOAuthManager.connectWithAuth(server.id, config, startedBy)
    }
    return mcpClient.getAllDiscoveredTools().filter(({ serverId }) => serverId === server.id).length
  }

  async #hydrate() {
    const { customMcpServerStore, log } = this.#dependencies
    const connect = async (server: CustomMcpServer) => {
      try {
        log(`[custom-mcp] hydrated ${server.id}, tools=${await this.connectCustomMcpServer(server, 'app')}`)
      } catch (error) {
        log(`[custom-mcp] hydrate skipped ${server.id}: ${errorMessage(error)}`)
      }
    }
    await Promise.all(customMcpServerStore.list().map(connect))
  }
}

/** The server as pages may see it: keys often stand in the path or query of its address. */
export function toPublicCustomMcpServer(server: CustomMcpServer): CustomMcpServer {
  return { ...server, url: URL.parse(server.url)?.origin ?? '[redacted]', oauthClientSecret: null }
}
