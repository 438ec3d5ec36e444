import { BRIDGE_MISSING, type BridgeTransport } from './bridge-transport.ts'

export type UpdatesBridge = ReturnType<typeof createUpdatesBridge>

export function createUpdatesBridge({ requestWithFallback, guardedSubscription }: BridgeTransport) {
  const onChecking = guardedSubscription('update:checking')
  const onNotAvailable = guardedSubscription('update:not-available')
  const noUpdate = () => ({ ok: false as const, reason: BRIDGE_MISSING })

  return {
    update: {
      onChecking: (callback: () => void) => onChecking(() => callback()),
      onAvailable: guardedSubscription('update:available'),
      onNotAvailable: (callback: () => void) => onNotAvailable(() => callback()),
      onDownloadProgress: guardedSubscription('update:download-progress'),
      onDownloaded: guardedSubscription('update:downloaded'),
      onError: guardedSubscription('update:error'),
      checkNow: requestWithFallback('update:check-now', 0, noUpdate),
      installNow: requestWithFallback('update:install-now', 0, noUpdate),
      getCurrentVersion: requestWithFallback('update:get-current-version', 0, () => ''),
      getAutoEnabled: requestWithFallback('update:get-auto-enabled', 0, () => true),
      setAutoEnabled: requestWithFallback('update:set-auto-enabled', 1, () => ({ ok: false, enabled: true })),
    },
    autoLaunch: {
      get: requestWithFallback('auto-launch:get', 0, () => false),
      set: requestWithFallback('auto-launch:set', 1, () => ({ ok: false, enabled: false })),
    },
  }
}
