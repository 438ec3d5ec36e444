/*
 * Lays out the orb calls offered to a page and ties each to its channel through the transport
 * passed in. Requests and one-way messages carry a number, which for the channels listed in
 * orbs.ts equals their argument count: write-orb-file takes orbId, name and text, hence 3.
 * Subscriptions take only the channel.
 */
import type { BridgeTransport } from './bridge-transport.ts'

/**
 * Inferred from the function, so members added there appear here by themselves.
 */
export type OrbsBridge = ReturnType<typeof createOrbsBridge>

export function createOrbsBridge({ request, message, subscription }: BridgeTransport) {
  // orbToolResult and respondOrbToolCall share the channel "tarvio:orb-tool-result", with 3 and 2
  // arguments, so a change to that channel touches both.
  return {
    registerOrb: request('tarvio:register-orb', 1),
    unregisterOrb: request('tarvio:unregister-orb', 1),
    findFreeOrbId: request('tarvio:find-free-orb-id', 1),
    installOrb: request('tarvio:install-orb', 1),
    uninstallOrb: request('tarvio:uninstall-orb', 1),
    listOrbs: request('tarvio:list-orbs', 0),
    getOrbPanel: request('tarvio:get-orb-panel', 1),
    getOrbIcon: request('tarvio:get-orb-icon', 1),
    designOrb: request('tarvio:design-orb', 1),
    generateOrb: request('tarvio:generate-orb', 2),
    listOrbOrders: request('tarvio:list-orb-orders', 0),
    readOrbFiles: request('tarvio:read-orb-files', 1),
    writeOrbFile: request('tarvio:write-orb-file', 3),
    orbBridge: request('tarvio:orb-bridge', 4),
    orbToolResult: request('tarvio:orb-tool-result', 3),
    orbStorageGet: request('tarvio:orb-storage-get', 2),
    orbStorageSet: request('tarvio:orb-storage-set', 3),
    respondOrbToolCall: request('tarvio:orb-tool-result', 2),
    syncOrbContext: message('tarvio:orb-context-sync', 1),
    endOrbOrder: message('tarvio:end-orb-order', 1),

    onOrbInstalled: subscription('tarvio:orb-installed'),
    onOrbUpdated: subscription('tarvio:orb-updated'),
    onOrbUninstalled: subscription('tarvio:orb-uninstalled'),
    onOrbToolCall: subscription('tarvio:orb-tool-call'),
  }
}
