import type { SyncBridge } from '../../../window-bridge/sync-bridge.ts'
import type { OpenStorage } from './waiting-changes.ts'

const DEVICE_ID_KEY = 'tarvio-sync-device-id'
const MIN_DEVICE_ID_LENGTH = 8

type Dependencies = { bridge: Pick<SyncBridge, 'syncDeviceIdGet' | 'syncDeviceIdSet'>; storage: OpenStorage }

/** By which the cloud knows this computer. The main process keeps it too, and so it outlives the page's storage. */
export async function getDeviceId({ bridge, storage }: Dependencies): Promise<string> {
  const { id: kept } = await bridge.syncDeviceIdGet()
  if (kept) return kept
  const stored = readStored(storage)
  const id = stored && stored.length >= MIN_DEVICE_ID_LENGTH ? stored : crypto.randomUUID()
  try {
    storage().setItem(DEVICE_ID_KEY, id)
  } catch {
    // Full or refused; the main process keeps it.
  }
  await bridge.syncDeviceIdSet(id)
  return id
}

function readStored(storage: OpenStorage): string | null {
  try {
    return storage().getItem(DEVICE_ID_KEY)
  } catch {
    return null
  }
}
