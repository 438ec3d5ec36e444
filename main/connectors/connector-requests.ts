/** What the pages ask of the connected services. */
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AnswerRequest, AnswerWindowRequest } from '../app/page-calls.ts'
import type { McpClient, McpConnectionPrefs, McpOAuthManager } from '../mcp/index.ts'
import type { ConnectedApps } from './connected-apps.ts'
import type { ConnectorHealthDaemon } from './connector-health-daemon.ts'
import type { ConnectorManager } from './connector-manager.ts'
import type { ConnectorSignIns } from './connector-sign-ins.ts'
import type { Pipedream } from './pipedream.ts'
import type { PipedreamAppCatalog } from './pipedream-app-catalog.ts'

/**
 * `answerWindow` differs from `answer` in that its handler gets the calling window first, which a
 * sign-in needs to push its result to later.
 */
type PageCalls = { answer: AnswerRequest; answerWindow: AnswerWindowRequest }
/**
 * Each dependency is narrowed to the methods used here, so a new call to one of them has to be
 * added to its `Pick` first.
 */
type Dependencies = {
  connectorManager: Pick<ConnectorManager, 'disconnect'>
  connectorSignIns: Pick<ConnectorSignIns, 'startConnectorOAuth'>
  healthDaemon: Pick<ConnectorHealthDaemon, 'forget' | 'noticeAccounts'>
  mcpClient: Pick<McpClient, 'disconnect'>
  mcpOAuthManager: Pick<McpOAuthManager, 'cancelRefreshTimer'>
  mcpConnectionPrefs: Pick<McpConnectionPrefs, 'markUserDisconnected'>
  pipedream: Pick<
    Pipedream,
    'isPipedreamConfigured' | 'createConnectToken' | 'listConnectedAccounts' | 'disconnectPipedreamAccount'
  >
  connectedApps: Pick<ConnectedApps, 'refresh'>
  pipedreamAppCatalog: Pick<PipedreamAppCatalog, 'listApps' | 'listAppsExtended'>
  listConnectorStates: () => ConnectorState[]
  /** Tells everyone who shows or uses connectors. */
  connectorsChanged: () => void
  logMain: (message: string) => void
}

export function answerConnectorRequests({ answer, answerWindow }: PageCalls, dependencies: Dependencies): void {
  const { connectorSignIns, healthDaemon, pipedream, pipedreamAppCatalog, connectedApps, listConnectorStates } =
    dependencies
  answer('tarvio:get-connector-states', () => listConnectorStates())
  // The returned boolean tells only whether the sign-in has begun. Success or failure reaches the
  // window `from` later, as a push.
  answerWindow('tarvio:open-connector-oauth', (from, id) => connectorSignIns.startConnectorOAuth(from, id))
  answer('tarvio:disconnect-connector', (id) => disconnectConnector(id, dependencies))

  answer('pipedream:configured', () => pipedream.isPipedreamConfigured())
  answer('pipedream:connect-token', () => pipedream.createConnectToken())
  answer('pipedream:list-apps', () => pipedreamAppCatalog.listApps())
  answer('pipedream:list-apps-extended', () => pipedreamAppCatalog.listAppsExtended())
  answer('pipedream:list-connected', () => {
    // One listing serves both the page and the health daemon, so the accounts are asked for once.
    // The page does not wait for what the daemon makes of it.
    const listing = pipedream.listConnectedAccounts()
    void healthDaemon.noticeAccounts(listing)
    return listing
  })
  answer('pipedream:disconnect', async (accountId) => {
    // If this rejects, the refresh is skipped and the page gets the failure. Otherwise the page
    // hears back only after the refresh, so what it asks next already meets the new list.
    const isGone = await pipedream.disconnectPipedreamAccount(accountId)
    await connectedApps.refresh() // the next turn of a chat or agent no longer offers it
    return isGone
  })
}

/** The provider is not told: the user may have connected the service elsewhere with the same access. */
async function disconnectConnector(id: string, dependencies: Dependencies): Promise<ConnectorState> {
  const { connectorManager, healthDaemon, mcpClient, mcpOAuthManager, mcpConnectionPrefs, ...others } = dependencies
  const { connectorsChanged, logMain } = others
  // First what stops the tools; closing a connection may take a while, and the account may change meanwhile.
  const state = connectorManager.disconnect(id)
  // This and the two calls below are made before the first `await`, so no other request can run
  // between them and the removal of the tokens.
  healthDaemon.forget(id)
  mcpConnectionPrefs.markUserDisconnected(id)
  mcpOAuthManager.cancelRefreshTimer(id)
  // A connection that fails to close is only logged. The tokens are gone by then, so the others
  // must still be told and the page must still get its state.
  await mcpClient.disconnect(id).catch((error) => logMain(`[mcp] disconnect error ${id}: ${errorMessage(error)}`))
  connectorsChanged()
  // This is the state as it was right after the disconnect, not one read again after the wait,
  // when another account might be signed in.
  return state
}
