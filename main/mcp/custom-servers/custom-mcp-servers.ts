import type { CustomMcpServer, McpAddResult } from '../../../window-bridge/mcp-servers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isOnPrivateHost } from '../../app/site-icons.ts'
import type { McpClient } from '../mcp-client.ts'
import { AbortedError } from '../mcp-errors.ts'
import type { McpOAuthManager } from '../sign-in/mcp-oauth-manager.ts'
import type { McpServerStatuses } from '../status/mcp-server-statuses.ts'
import { ADDRESS_ERROR, isServerAddress } from '../transports/http-messages.ts'
import type { CustomMcpServerStore } from './custom-mcp-server-store.ts'

/** Of the server itself, or the page that its site shows meanwhile. No attempt follows at once, but a later one may succeed. */
const PASSING_FAULTS = ['endpoint-5xx', 'protocol']

type Dependencies = {
  customMcpServerStore: Pick<CustomMcpServerStore, 'list' | 'add' | 'changeSecret' | 'delete'>
  mcpClient: Pick<McpClient, 'getConnectionState' | 'getAllDiscoveredTools' | 'disconnect'>
  mcpOAuthManager: Pick<McpOAuthManager, 'connectWithAuth' | 'cancelRefreshTimer'>
  mcpServerStatuses: Pick<McpServerStatuses, 'getMcpStatus'>
  log: (message: string) => void
}

type ConnectOptions = {
  /** Only the user's own click may open a browser for a sign-in. */
  startedBy: 'user' | 'app'
  /** For the browser after the sign-in. */
  postAuthRedirectUrl?: string | null
}

/** The MCP servers that the user has added. */
export class CustomMcpServers {
  readonly #dependencies: Dependencies
  #hydration: Promise<void> | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Calls made while one runs share its promise. A server that cannot be reached is logged and left out. */
  hydrateCustomMcpServers(): Promise<void> {
    if (this.#hydration) return this.#hydration
    const hydration = this.#connectAll(this.#dependencies.customMcpServerStore.list()).finally(() => {
      if (this.#hydration === hydration) this.#hydration = null
    })
    this.#hydration = hydration
    return hydration
  }

  /** Connects those that could not be reached: the app may have started before the network. */
  async reconnectLostServers(): Promise<void> {
    const { customMcpServerStore, mcpServerStatuses, mcpClient } = this.#dependencies
    const lost = customMcpServerStore.list().filter(({ id }) => {
      const { status, error } = mcpServerStatuses.getMcpStatus(id) ?? {}
      const mayBeBack = error && (error.isRetryable || PASSING_FAULTS.includes(error.code))
      return status === 'error' && mayBeBack && mcpClient.getConnectionState(id) === 'disconnected'
    })
    await this.#connectAll(lost)
  }

  /** The next account has servers of its own. */
  leaveAccount(): void {
    this.#hydration = null
  }

  /** Answers how many tools the server offers. */
  async connectCustomMcpServer(server: CustomMcpServer, options: ConnectOptions): Promise<number> {
    const { id, url, transport, oauthClientSecret } = server
    const { startedBy, postAuthRedirectUrl } = options
    if (this.#dependencies.mcpClient.getConnectionState(id) !== 'connected') {
      const authToken = oauthClientSecret ?? undefined
      const config = {
        url,
        transport,
        ...(authToken && { authToken }),
        ...(postAuthRedirectUrl && { postAuthRedirectUrl }),
      }
      await this.#dependencies.mcpOAuthManager.connectWithAuth(id, config, startedBy)
    }
    return this.listToolNames(id).length
  }

  async reconnectCustomMcpServer(server: CustomMcpServer, postAuthRedirectUrl?: string | null): Promise<number> {
    await this.#disconnect(server.id)
    const isStored = this.#dependencies.customMcpServerStore.list().some(({ id }) => id === server.id)
    if (!isStored) throw new AbortedError() // the user has deleted it meanwhile
    return this.connectCustomMcpServer(server, { startedBy: 'user', postAuthRedirectUrl })
  }

  /** Stores the server if it can be connected. One whose address is stored already is connected anew, with a new secret if there is one. */
  async addCustomMcpServer(
    added: Omit<CustomMcpServer, 'id' | 'addedAt'>,
    postAuthRedirectUrl?: string | null,
  ): Promise<McpAddResult> {
    const { customMcpServerStore } = this.#dependencies
    if (!isServerAddress(added.url)) return { ok: false, error: ADDRESS_ERROR }
    const known = customMcpServerStore.list().find(({ url }) => url === added.url)
    const { oauthClientSecret } = added
    let server = known && oauthClientSecret ? { ...known, oauthClientSecret } : known
    try {
      server ??= customMcpServerStore.add(added)
      await this.reconnectCustomMcpServer(server, postAuthRedirectUrl)
    } catch (error) {
      // Attempts that newer ones have replaced have not failed.
      if (server && !known && !(error instanceof AbortedError)) await this.deleteCustomMcpServer(server.id)
      return { ok: false, error: errorMessage(error) }
    }
    if (known && oauthClientSecret) customMcpServerStore.changeSecret(known.id, oauthClientSecret)
    const toolNames = this.listToolNames(server.id)
    const result = { server: toPublicCustomMcpServer(server), toolCount: toolNames.length, toolNames }
    return { ok: true, ...result, ...(known && { duplicate: true }) }
  }

  async deleteCustomMcpServer(serverId: string): Promise<void> {
    const { customMcpServerStore, mcpOAuthManager } = this.#dependencies
    customMcpServerStore.delete(serverId)
    mcpOAuthManager.cancelRefreshTimer(serverId) // it would connect the server again
    await this.#disconnect(serverId)
  }

  listToolNames(id: string): string[] {
    const tools = this.#dependencies.mcpClient.getAllDiscoveredTools()
    return tools.filter(({ serverId }) => serverId === id).map(({ tool }) => tool.name)
  }

  async #disconnect(serverId: string) {
    try {
      await this.#dependencies.mcpClient.disconnect(serverId)
    } catch (error) {
      this.#dependencies.log(`[mcp] disconnect error ${serverId}: ${errorMessage(error)}`)
    }
  }

  async #connectAll(servers: CustomMcpServer[]) {
    const { log } = this.#dependencies
    const connect = async (server: CustomMcpServer) => {
      try {
        const toolCount = await this.connectCustomMcpServer(server, { startedBy: 'app' })
        log(`[custom-mcp] hydrated ${server.id}, tools=${toolCount}`)
      } catch (error) {
        log(`[custom-mcp] hydrate skipped ${server.id}: ${errorMessage(error)}`)
      }
    }
    await Promise.all(servers.map(connect))
  }
}

/**
 * The server as pages may see it: keys often stand in the path or query of its address, and an icon's address holds the name of
 * the host, which may be private.
 */
export function toPublicCustomMcpServer(server: CustomMcpServer): CustomMcpServer {
  return {
    ...server,
    url: URL.parse(server.url)?.origin ?? '[redacted]',
    oauthClientSecret: null,
    iconUrl: isOnPrivateHost(server.url) ? null : server.iconUrl,
  }
}
