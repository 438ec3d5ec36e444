/*
 * Asks the bridge for the deliveries of the active organisation and keeps the few that `recentOf`
 * lets through. They leave the list through `drop`, which both the read-state event and the caller
 * use. Until the first answer the list is null, which is what `isLoading` reports; a failed
 * request ends the loading with an empty list.
 */
import { useCallback, useEffect, useState } from 'react'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { settle } from '../../../window-bridge/result.ts'
import { applyPersistedDeliveryState } from '../../deliveries/read-state.ts'
import { useDepartmentStore } from '../../stores.ts'

const RECENT_DELIVERY_TTL_MS = 86_400_000
const RECENT_DELIVERY_LIMIT = 8
/**
 * More than the 8 shown, because `recentOf` still takes out read, dismissed, old and sent ones.
 */
const FETCHED = 24
/**
 * One shared array, so that the result keeps its identity between renders while loading.
 */
const NONE: DeliveryRecord[] = []

/** The latest work of agents that the user has not seen. `news` changes when there may be more. */
export function useRecentDeliveries(news: unknown) {
  const orgId = useDepartmentStore((state) => state.activeOrgId)
  const [known, setKnown] = useState<DeliveryRecord[] | null>(null)
  // Keeps its identity, so the subscription below is not renewed on each render. Before the first
  // answer there is nothing to drop, and null stays null.
  const drop = useCallback(
    (ids: string[]) => setKnown((shown) => shown?.filter(({ id }) => !ids.includes(id)) ?? null),
    [],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again with the news.
  useEffect(() => {
    // Cleared when the organisation or the news changes, so a late answer to the earlier request
    // cannot overwrite the newer one.
    let isWanted = true
    void settle(tarvio.listDeliveries({ archived: false, limit: FETCHED, ...(orgId && { orgId }) })).then((listed) => {
      if (isWanted) setKnown(listed.ok && Array.isArray(listed.value) ? recentOf(listed.value) : [])
    })
    return () => {
      isWanted = false
    }
  }, [orgId, news])
  useEffect(() => tarvio.onDeliveryReadStateChanged(({ deliveryIds }) => drop(deliveryIds)), [drop])
  return { deliveries: known ?? NONE, isLoading: known === null, drop }
}

/** What the user has sent is no news. */
function recentOf(listed: DeliveryRecord[]): DeliveryRecord[] {
  const oldest = Date.now() - RECENT_DELIVERY_TTL_MS
  return applyPersistedDeliveryState(listed)
    .filter(({ read, userDismissed, timestamp, sender }) => {
      return !read && userDismissed !== true && timestamp >= oldest && sender !== 'user'
    })
    .sort((one, other) => other.timestamp - one.timestamp)
    .slice(0, RECENT_DELIVERY_LIMIT)
}
