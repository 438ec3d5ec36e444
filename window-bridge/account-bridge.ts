/*
 * Gives the pages their account calls: the transport makes each from its channel name, three as
 * requests and one as a subscription to changes.
 */
import type { BridgeTransport } from './bridge-transport.ts'

export type AccountBridge = ReturnType<typeof createAccountBridge>

export function createAccountBridge({ request, subscription }: BridgeTransport) {
  return {
    tarvioAccountGet: request('tarvio:account-get', 0),
    tarvioAccountSignIn: request('tarvio:account-sign-in', 0),
    tarvioAccountSignOut: request('tarvio:account-sign-out', 0),

    onTarvioAccountChanged: subscription('tarvio:account-changed'),
  }
}
