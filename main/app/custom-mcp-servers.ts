import type { McpServerStatus } from '../../window-bridge/connectors.ts'
import { errorMessage } from '../../window-bridge/result.ts'

export interface CustomMcpServerStore {
  list(): CustomMcpServer[]
}

export interface CustomMcpServer extends McpConnection {
  id: string
  oauthClientSecret: string | null
}

export interface McpConnection {
  url: string
  transport: string
  authToken?: string
}

export interface McpClient {
  onToolsChanged(run: () => void): void
  onMcpStatusChanged(run: (status: McpServerStatus) => void): void
  getConnectionState(serverId: string): string
  getAllDiscoveredTools(): { serverId: string }[]
  connect(serverId: string, server: McpConnection): Promise<void>
  closeAll(): Promise<void>
}

export interface McpOAuthManager {
  onAuthEvent(run: (event: { phase: string }) => void): void
  getValidToken(serverId: string): Promise<string | null>
  connectWithAuth(client: McpClient, serverId: string, server: McpConnection): Promise<void>
  shutdown(): void
}

type Dependencies = {
  customMcpServerStore: CustomMcpServerStore
  mcpClient: McpClient
  mcpOAuthManager: McpOAuthManager
  log: (message: string) => void
}

/** Connects the MCP servers that the user has added. */
export class CustomMcpServers {
  readonly #dependencies: Dependencies
  #hydration: Promise<void> | null = null
  /** Another one after each switch of accounts. */
  #account = Symbol()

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

  /** Before the connections of an account are closed: a server that is still on its way must not connect for the next one. */
  leaveAccount(): void {
    this.#hydration = null
    this.#account = Symbol()
  }

  /** Answers how many tools the server offers. */
  async connectCustomMcpServer(server: CustomMcpServer): Promise<number> {
    const { mcpClient, mcpOAuthManager } = this.#dependencies
    const countTools = () => mcpClient.getAllDiscoveredTools().filter(({ serverId }) => serverId === server.id).length
    if (mcpClient.getConnectionState(server.id) === 'connected') return countTools()

    const connection = { url: server.url, transport: server.transport }
    if (server.oauthClientSecret) {
      await mcpClient.connect(server.id, { ...connection, authToken: server.oauthClientSecret })
      return countTools()
    }
    const account = this.#account
    const token = await mcpOAuthManager.getValidToken(server.id)
    if (account !== this.#account) throw new Error('its account is no longer signed in')
    if (token) await mcpOAuthManager.connectWithAuth(mcpClient, server.id, connection)
    else await mcpClient.connect(server.id, connection)
    return countTools()
  }

  async #hydrate() {
    const { customMcpServerStore, log } = this.#dependencies
    const connect = async (server: CustomMcpServer) => {
      try {
        log(`[custom-mcp] hydrated ${server.id}, tools=${await this.connectCustomMcpServer(server)}`)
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
