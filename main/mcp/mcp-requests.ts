/** What the pages ask of MCP servers. */
import type { SystemHost } from '../../desktop/desktop-shell.ts'
import type { FeaturedMcpConnectorItem, McpAddResult } from '../../window-bridge/mcp-servers.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import { siteIconAddress } from '../app/site-icons.ts'
import { openInDefaultBrowser } from '../app/web-addresses.ts'
import type { CustomMcpServerStore } from './custom-servers/custom-mcp-server-store.ts'
import { type CustomMcpServers, toPublicCustomMcpServer } from './custom-servers/custom-mcp-servers.ts'
import {
  FEATURED_MCP_CONNECTORS,
  getFeaturedConnector,
  validateFeaturedMcpUrl,
} from './custom-servers/featured-mcp-connectors.ts'
import { selfTestMcpServer } from './custom-servers/self-test-mcp-server.ts'
import type { McpClient } from './mcp-client.ts'
import type { SectionMcpTools } from './section-servers/section-mcp-tools.ts'
import type { McpOAuthManager } from './sign-in/mcp-oauth-manager.ts'
import type { McpServerStatuses } from './status/mcp-server-statuses.ts'

/**
 * `broadcastConnectorStates` is used after a retry, where the set of servers stays the same;
 * `connectorsChanged` follows an add or a delete.
 */
type Dependencies = {
  mcpClient: McpClient
  mcpOAuthManager: McpOAuthManager
  mcpServerStatuses: McpServerStatuses
  customMcpServerStore: CustomMcpServerStore
  customMcpServers: CustomMcpServers
  agentMcpTools: SectionMcpTools
  system: Pick<SystemHost, 'openAddress'>
  broadcastConnectorStates: () => void
  /** Tells everyone who shows or uses connectors. */
  connectorsChanged: () => void
  log: (message: string) => void
}

/**
 * Registers one handler per channel. Handlers wrapped in `resultOf` turn a thrown error into `{
 * ok: false, error }`; in the others an error rejects the request itself.
 */
export function answerMcpRequests(answer: AnswerRequest, services: Dependencies): void {
  const { mcpClient, mcpOAuthManager, mcpServerStatuses, agentMcpTools } = services
  answer('tarvio:mcp-connect', (serverId, config) =>
    resultOf(async () => {
      // Goes through the sign-in manager and not straight to `mcpClient`. The state is read
      // afterwards, so the page gets the outcome.
      await mcpOAuthManager.connectWithAuth(serverId, config, 'user')
      return { state: mcpClient.getConnectionState(serverId) }
    }),
  )
  answer('tarvio:mcp-disconnect', async (serverId): Promise<Result> => {
    // The timer goes first, so it cannot fire while the disconnect is still awaited.
    mcpOAuthManager.cancelRefreshTimer(serverId)
    await mcpClient.disconnect(serverId)
    return { ok: true }
  })
  answer('tarvio:mcp-forget-auth', async (serverId): Promise<Result> => {
    mcpOAuthManager.forget(serverId)
    // The sign-in is already forgotten at this point, so a failing disconnect does not change the
    // answer.
    await mcpClient.disconnect(serverId).catch(() => {})
    return { ok: true }
  })
  answer('tarvio:mcp-list-tools', () => mcpClient.getAllDiscoveredTools())
  answer('tarvio:mcp-get-state', (serverId) => mcpClient.getConnectionState(serverId))
  answer('tarvio:mcp-status-list', () => mcpServerStatuses.listMcpStatuses())
  answer('tarvio:mcp-status-get', (serverId) => mcpServerStatuses.getMcpStatus(serverId))
  answer('dori:test-mcp-server', async ({ url, headers = {} }) => {
    // Asks by address and headers through `agentMcpTools`, without an entry in `mcpClient`. A
    // failure rejects the request.
    const tools = await agentMcpTools.listRemoteMcpTools(url, headers)
    return tools.map(({ name }) => name)
  })
  answerCustomServerRequests(answer, services)
  answerFeaturedRequests(answer, services)
}

function answerCustomServerRequests(answer: AnswerRequest, services: Dependencies) {
  const { mcpClient, mcpServerStatuses, customMcpServerStore, customMcpServers } = services
  const { broadcastConnectorStates, connectorsChanged } = services
  // Reads the store at each call, so servers added or deleted since the registration are taken
  // into account.
  const findServer = (serverId: string) => customMcpServerStore.list().find(({ id }) => id === serverId)

  answer('tarvio:custom-mcp-add', async ({ name, url, transport, oauthClientId, oauthClientSecret }) => {
    // Empty client fields become null, because `||` treats an empty string like a missing one,
    // whereas the transport falls back only when it is null or undefined.
    const result = await customMcpServers.addCustomMcpServer({
      name,
      url: url.trim(),
      transport: transport ?? 'streamable-http',
      oauthClientId: oauthClientId || null,
      oauthClientSecret: oauthClientSecret || null,
      iconUrl: siteIconAddress(url),
    })
    if (result.ok) connectorsChanged()
    return result
  })
  answer('tarvio:custom-mcp-delete', (serverId) =>
    resultOf(async () => {
      await customMcpServers.deleteCustomMcpServer(serverId)
      // Reached only if the deletion succeeded; otherwise `resultOf` answers with the error and
      // nobody is told of a change.
      connectorsChanged()
      return {}
    }),
  )
  answer('tarvio:custom-mcp-list', () =>
    customMcpServerStore.list().map((server) => ({
      ...toPublicCustomMcpServer(server),
      connected: mcpClient.getConnectionState(server.id) === 'connected',
      toolCount: customMcpServers.listToolNames(server.id).length,
    })),
  )
  answer('tarvio:mcp-retry', (serverId) =>
    resultOf(async () => {
      // If this answers true, a connect was already under way. The page hears `pending` at once
      // and no second connect is started here.
      if (mcpServerStatuses.abortMcpRetry(serverId)) return { pending: true as const }
      const server = findServer(serverId)
      if (!server) {
        const state = mcpClient.getConnectionState(serverId)
        // Only servers from the store can be retried, since their config is at hand there. The
        // message names the state, as for an id like "gmail" that was never connected:
        // "disconnected".
        throw new Error(`Cannot retry ${serverId}: connection state is "${state}" and no cached config is available`)
      }
      const toolCount = await customMcpServers.reconnectCustomMcpServer(server)
      broadcastConnectorStates()
      return { status: mcpServerStatuses.getMcpStatus(serverId), toolCount }
    }),
  )
  answer('tarvio:mcp-self-test', (serverId) =>
    resultOf(async () => {
      const server = findServer(serverId)
      if (!server) {
        throw new Error(`self-test only supported for custom MCPs (serverId="${serverId}" not found in store)`)
      }
      const { url, transport, oauthClientSecret: authToken } = server
      const config = { url, transport, ...(authToken && { authToken }) }
      // Kept under `result` because the test has an `ok` of its own. The outer `ok` says that the
      // test ran, the inner one how it went.
      return { result: await selfTestMcpServer(mcpClient, mcpServerStatuses, serverId, config) }
    }),
  )
}

function answerFeaturedRequests(answer: AnswerRequest, services: Dependencies) {
  const { mcpClient, customMcpServerStore, customMcpServers, system, connectorsChanged, log } = services
  answer('tarvio:featured-list', () => {
    const servers = customMcpServerStore.list()
    // The pattern is taken out of the connector and handed over as two strings, from which a page
    // can build the same expression with `new RegExp(pattern, flags)`.
    return FEATURED_MCP_CONNECTORS.map(({ mcpUrlPattern, ...connector }): FeaturedMcpConnectorItem => {
      // Matched by address, not by id, so a server that the user added by hand counts as the
      // featured one too. If several match, the first in the store is shown.
      const server = servers.find(({ url }) => mcpUrlPattern.test(url))
      return {
        ...connector,
        pattern: mcpUrlPattern.source,
        flags: mcpUrlPattern.flags,
        connected: server !== undefined && mcpClient.getConnectionState(server.id) === 'connected',
        toolCount: server ? customMcpServers.listToolNames(server.id).length : 0,
        customMcpId: server?.id ?? null,
      }
    })
  })
  answer('tarvio:featured-open-setup', async (id): Promise<Result> => {
    const connector = getFeaturedConnector(id)
    if (!connector) return { ok: false, error: `Unknown featured connector: ${id}` }
    // Stands in case the browser fails to open without a message; otherwise the callback replaces
    // it.
    let error = 'The browser could not be opened'
    const isOpen = await openInDefaultBrowser(system, connector.setupUrl, (message) => {
      error = message
    })
    return isOpen ? { ok: true } : { ok: false, error }
  })
  answer('tarvio:featured-add', async ({ id, mcpUrl = '' }): Promise<McpAddResult> => {
    const connector = getFeaturedConnector(id)
    if (!connector) return { ok: false, error: `Unknown featured connector: ${id}` }
    // An address fixed by the connector wins, and the one from the page is then ignored. The check
    // below sees the trimmed address, the same one that is stored.
    const url = (connector.directMcpUrl ?? mcpUrl).trim()
    const check = validateFeaturedMcpUrl(connector, url)
    if (!check.ok) return check
    const { name, logoUrl: iconUrl, postConnectUrl } = connector
    const server = {
      name,
      url,
      transport: 'streamable-http',
      oauthClientId: null,
      oauthClientSecret: null,
      iconUrl,
    } as const
    const result = await customMcpServers.addCustomMcpServer(server, postConnectUrl)
    // A refused server returns here, before the listeners are told and the log speaks of a
    // connection.
    if (!result.ok) return result
    connectorsChanged()
    log(`[featured] connected ${id} as ${result.server.id} tools=${result.toolCount}`)
    return result
  })
}

/**
 * Awaits the work inside the `try`, so that a rejection is caught as well as a direct throw. The
 * value is spread after `ok: true`, so it must not have an `ok` field, which would replace the
 * outer one.
 */
async function resultOf<Value extends object>(work: () => Promise<Value>): Promise<Result<Value>> {
  try {
    return { ok: true, ...(await work()) }
  } catch (error) {
    return { ok: false, error: errorMessage(error) }
  }
}
