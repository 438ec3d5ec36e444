/*
 * Puts three server-mode requests on the page's bridge; when no usable answer comes, the status
 * reads as off in each field, while enabling and disabling yield what `unreachable` makes of the
 * failure.
 */
import { type BridgeTransport, unreachable } from './bridge-transport.ts'

export type ServerModeBridge = ReturnType<typeof createServerModeBridge>

export function createServerModeBridge({ requestWithFallback }: BridgeTransport) {
  return {
    getServerModeStatus: requestWithFallback('tarvio:server-mode-get-status', 0, () => ({
      enabled: false,
      onAcPower: false,
      pmsetMatchesEnabled: false,
      enabledAt: null,
    })),
    enableServerMode: requestWithFallback('tarvio:server-mode-enable', 0, unreachable),
    disableServerMode: requestWithFallback('tarvio:server-mode-disable', 0, unreachable),
  }
}
