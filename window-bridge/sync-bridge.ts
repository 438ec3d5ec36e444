/*
 * Gives the page its access to syncing: who the user is, how far each kind of data was seen, the
 * one-time migration, and rows to apply on this device. Nearly all requests have a fallback, so a
 * failure reads as "nothing known" or "not ok" instead of rejecting. `syncAnswerRunDue` has none,
 * so its caller must handle a rejection; it answers what `onSyncRunDue` has told of, with the same
 * agent and slot.
 */
import type { BridgeTransport } from './bridge-transport.ts'
import { isRecord, isText } from './shapes.ts'

export type SyncBridge = ReturnType<typeof createSyncBridge>

export function createSyncBridge({ request, requestWithFallback, subscription, guardedSubscription }: BridgeTransport) {
  // The numbers say how many arguments are sent on. The checks at the end look at the outer shape
  // only: `Array.isArray` accepts a list whatever its rows are.
  return {
    syncUserId: requestWithFallback('sync:user-id', 0, () => null),
    syncDeviceIdGet: requestWithFallback('sync:device-id-get', 0, () => ({ id: null })),
    syncDeviceIdSet: requestWithFallback('sync:device-id-set', 1, () => ({ ok: false })),
    syncMigrationStateGet: requestWithFallback('sync:migration-state-get', 0, () => null),
    syncMigrationStateSet: requestWithFallback('sync:migration-state-set', 1, () => ({ ok: false })),
    syncRunMigration: requestWithFallback('sync:run-migration', 0, (error) => ({ ok: false, error })),
    syncStateGetAllLastSeen: requestWithFallback('sync:state-get-all-last-seen', 0, () => ({}), isRecord),
    syncStateSetLastSeen: requestWithFallback('sync:state-set-last-seen', 2, () => ({ ok: false })),
    syncGetAllAgentsForMigration: requestWithFallback('sync:get-all-agents-for-migration', 0, () => [], Array.isArray),
    syncApplyAgent: requestWithFallback('sync:apply-agent', 2, () => ({ ok: false })),
    syncApplyMemory: requestWithFallback('sync:apply-memory', 1, () => ({ ok: false })),
    syncAnswerRunDue: request('sync:answer-run-due', 3),
    appVersion: requestWithFallback('sync:app-version', 0, () => '0.0.0', isText),

    onSyncMemoryPush: subscription('sync:push-memory'),
    onSyncPushAgent: guardedSubscription('sync:push-agent'),
    onSyncPushAgentDeletion: guardedSubscription('sync:push-agent-deletion'),
    onSyncRunDue: subscription('sync:run-due'),
    onSyncRunFailed: subscription('sync:run-failed'),
  }
}
