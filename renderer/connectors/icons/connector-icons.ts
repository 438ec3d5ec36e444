/*
 * Keeps a map of connector icons that starts from a given seed and grows by what two lists of apps
 * bring. A refresh goes back to the seed and then merges the lists one after the other.
 */
import { create } from 'zustand'
import type { PipedreamApp } from '../../../window-bridge/connectors.ts'
import type { ConnectorsBridge } from '../../../window-bridge/connectors-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import { type IconMap, withIconsOfApps } from './icon-cache.ts'

type ConnectorIcons = {
  iconMap: IconMap
  /** Learns the icons of all apps that can be connected, beginning with those that came with Tarvio. */
  refresh(): Promise<void>
}

type Dependencies = {
  bridge: Pick<ConnectorsBridge, 'pipedreamListApps' | 'pipedreamListAppsExtended'>
  /** What came with Tarvio. */
  seed: IconMap
}

export function createConnectorIcons({ bridge, seed }: Dependencies) {
  return create<ConnectorIcons>((set, get) => {
    // The map is read after the wait, so the icons are added to its newest state. A list that
    // fails is logged and leaves the map as it was, and the next one is still asked for.
    async function learn(asked: Promise<PipedreamApp[]>) {
      const apps = await settle(asked)
      if (apps.ok) set({ iconMap: withIconsOfApps(get().iconMap, apps.value) })
      else console.debug('[tarvio]', apps.error)
    }
    return {
      iconMap: seed,
      async refresh() {
        // Icons learned earlier are dropped here, so until the lists answer the map holds just the
        // seed.
        set({ iconMap: seed })
        await learn(bridge.pipedreamListApps())
        await learn(bridge.pipedreamListAppsExtended())
      },
    }
  })
}
