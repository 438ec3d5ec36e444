/**
 * What the user has read and dismissed, kept by the page as well: a mark shows at once, and one that the main process has not
 * got is sent again with the next list.
 */
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import { settle } from '../../window-bridge/result.ts'
import { isNumber, isRecord } from '../../window-bridge/shapes.ts'

/** By delivery. */
type Times = Record<string, number>

const KEYS = { read: 'tarvio-delivery-read-map', dismissed: 'tarvio-delivery-dismissed-map' }
export type DeliveryMark = keyof typeof KEYS

function loadTimes(mark: DeliveryMark): Times {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEYS[mark]) || '{}')
    const times = isRecord(stored) ? Object.entries(stored) : []
    return Object.fromEntries(times.filter((entry): entry is [string, number] => isNumber(entry[1])))
  } catch {
    return {}
  }
}

function changeTimes(mark: DeliveryMark, change: (times: Times) => Times) {
  try {
    localStorage.setItem(KEYS[mark], JSON.stringify(change(loadTimes(mark))))
  } catch {
    // The main process keeps it too.
  }
}

const SEND = {
  read: (id: string) => settle(tarvio.markDeliveryRead(id)),
  dismissed: (id: string) => settle(tarvio.dismissDelivery(id)),
}

/** For the page alone: the main process knows already, or is told in another way. */
export function persistMark(mark: DeliveryMark, ids: string[], time = Date.now()) {
  if (ids.length === 0) return
  changeTimes(mark, (times) => ({ ...times, ...Object.fromEntries(ids.map((id) => [id, time])) }))
}

export async function markDeliveryReadPersistently(id: string, time = Date.now()): Promise<void> {
  persistMark('read', [id], time)
  await SEND.read(id)
}

export async function dismissDeliveryPersistently(id: string, time = Date.now()): Promise<void> {
  persistMark('dismissed', [id], time)
  await SEND.dismissed(id)
}

/** Of deliveries that are gone. */
export function clearPersistedMarks(ids: string[]) {
  const gone = new Set(ids)
  for (const mark of ['read', 'dismissed'] as const) {
    changeTimes(mark, (times) => Object.fromEntries(Object.entries(times).filter(([id]) => !gone.has(id))))
  }
}

/** A list of the main process with the marks of this page. Marks are only ever added. */
export function applyPersistedDeliveryState(deliveries: DeliveryRecord[]): DeliveryRecord[] {
  const readAt = loadTimes('read')
  const dismissedAt = loadTimes('dismissed')
  return deliveries.map((delivery) => {
    const { id } = delivery
    let marked = delivery
    if (!delivery.read && readAt[id]) {
      void SEND.read(id)
      marked = { ...marked, read: true, readAt: delivery.readAt ?? readAt[id] }
    }
    if (delivery.userDismissed !== true && dismissedAt[id]) {
      void SEND.dismissed(id)
      marked = { ...marked, userDismissed: true, userDismissedAt: delivery.userDismissedAt ?? dismissedAt[id] }
    }
    return marked
  })
}
