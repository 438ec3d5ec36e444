/*
 * Builds the object through which a page installs the daemon, controls its connectors, pairs peers
 * and stores messaging accounts. It creates a transport of its own from the link and turns channel
 * names into methods. The requests have no fallback, so a failure reaches the page as a rejection,
 * which `settle` can turn into a `Result`. News comes by one subscription,
 * `onExternalChannelUpdate`.
 */
import { createBridgeTransport } from './bridge-transport.ts'
import type { PageLink } from './page-link.ts'

export type TarvioDaemonBridge = ReturnType<typeof createTarvioDaemonBridge>

/** The object `tarvioDaemon` of a page: set-up and control of the messaging daemon. */
export function createTarvioDaemonBridge(link: PageLink) {
  const { request, packingRequest, subscription } = createBridgeTransport(link)
  // The number after a channel is how many arguments go out; further ones are dropped, so it must
  // grow along with the handler's parameters. `upsertSlackWorkspacePeer` differs: its two
  // arguments travel as one record, so `('T1', 'Ops')` is sent as `{ teamId: 'T1', teamName: 'Ops'
  // }`.
  return {
    install: request('daemon:install', 0),
    uninstall: request('daemon:uninstall', 0),
    status: request('daemon:status', 0),
    startConnector: request('daemon:connector-start', 1),
    stopConnector: request('daemon:connector-stop', 1),
    reconnectConnector: request('daemon:connector-reconnect', 1),
    reconnectAll: request('daemon:connector-reconnect-all', 0),
    bridgeStatus: request('daemon:bridge-status', 0),
    respawnBridge: request('daemon:bridge-respawn', 0),
    pairingPending: request('daemon:pairing-pending', 0),
    peersList: request('daemon:peers-list', 0),
    approvePairing: request('daemon:pairing-approve', 1),
    verifyPairingCode: request('daemon:pairing-verify', 2),
    blockPairing: request('daemon:pairing-block', 1),
    forgetPeer: request('daemon:peer-forget', 1),
    whatsappQr: request('daemon:whatsapp-qr', 0),
    ensureWhatsAppAccount: request('daemon:ensure-whatsapp-account', 0),
    resetWhatsAppPairing: request('daemon:reset-whatsapp-pairing', 0),
    saveTelegramToken: request('daemon:save-telegram-token', 1),
    saveSlackTokens: request('daemon:save-slack-tokens', 2),
    ensureSlackAccount: request('daemon:ensure-slack-account', 0),
    upsertSlackWorkspacePeer: packingRequest(
      'daemon:upsert-slack-workspace-peer',
      (teamId: string, teamName: string) => ({ teamId, teamName }),
    ),
    slackOAuthStart: request('worker:slack-oauth-start', 0),
    pollOAuthResult: request('worker:poll-oauth-result', 1),
    composioConnect: request('worker:composio-connect', 2),
    composioComplete: request('worker:composio-complete', 2),
    workerUserExternalId: request('worker:user-external-id', 0),

    onExternalChannelUpdate: subscription('external-channel-updated'),
  }
}
