import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import type { DeliveryStore } from './delivery-store.ts'

/**
 * What an agent is told of a thread. What a reviewer has sent back, the user has never read. A forwarded delivery begins a thread
 * of its own, and an agent understands little there without what was forwarded.
 */
export function listThreadWithForwarded(
  store: Pick<DeliveryStore, 'listByThreadId' | 'getById'>,
  threadId: string,
): DeliveryRecord[] {
  const thread = store.listByThreadId(threadId).filter(({ reviewState }) => reviewState !== 'rejected')
  const ids = new Set(thread.map(({ id }) => id))
  const parents = new Set(thread.map(({ parentDeliveryId }) => parentDeliveryId))
  const forwarded = [...parents].flatMap((id) => (id && !ids.has(id) ? (store.getById(id) ?? []) : []))
  return [...forwarded, ...thread]
}
