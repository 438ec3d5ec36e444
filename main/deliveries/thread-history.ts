import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import type { DeliveryStore } from './delivery-store.ts'

/** A forwarded delivery begins a thread of its own, and an agent understands little there without what was forwarded. */
export function listThreadWithForwarded(
  store: Pick<DeliveryStore, 'listByThreadId' | 'getById'>,
  threadId: string,
): DeliveryRecord[] {
  const thread = store.listByThreadId(threadId)
  const ids = new Set(thread.map(({ id }) => id))
  const parents = new Set(thread.map(({ parentDeliveryId }) => parentDeliveryId))
  const forwarded = [...parents].flatMap((id) => (id && !ids.has(id) ? (store.getById(id) ?? []) : []))
  return [...forwarded, ...thread]
}
