/** Offers to restart into a version that was downloaded, but not while the user has just opened the app. */
import { create } from 'zustand'
import type { UpdatesBridge } from '../../../window-bridge/updates-bridge.ts'

const BOOT_GRACE_MS = 60_000

type UpdateOffer = {
  /** Null while there is nothing to offer. */
  version: string | null
  installing: boolean
  /** Ends the app, unless it is refused. */
  install(): Promise<void>
  /** Until the next download. */
  dismiss(): void
}

type Dependencies = { bridge: Pick<UpdatesBridge['update'], 'onDownloaded' | 'installNow'>; now: () => number }

export function createUpdateOffer({ bridge, now }: Dependencies) {
  const offersFrom = now() + getBootGraceMs()
  return create<UpdateOffer>((set) => {
    bridge.onDownloaded(({ version }) => {
      if (now() >= offersFrom && typeof version === 'string') set({ version })
    })
    return {
      version: null,
      installing: false,
      async install() {
        set({ installing: true })
        const answer = await bridge.installNow()
        if (!answer.ok) set({ version: null, installing: false })
      },
      dismiss: () => set({ version: null }),
    }
  })
}

/** Anyone who tries updates out can shorten it before the page starts. */
export function getBootGraceMs(): number {
  const { __TARVIO_UPDATE_BOOT_GRACE_MS: chosen } = globalThis as { __TARVIO_UPDATE_BOOT_GRACE_MS?: unknown }
  return typeof chosen === 'number' && chosen >= 0 ? chosen : BOOT_GRACE_MS
}
