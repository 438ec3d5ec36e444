/*
 * Holds what the marketplace page lists. `load` shows a first list of apps and then appends a
 * longer one, while `refreshFeatured` fills the known MCP servers independently of it.
 */
import { create } from 'zustand'
import type { PipedreamApp } from '../../../window-bridge/connectors.ts'
import type { ConnectorsBridge } from '../../../window-bridge/connectors-bridge.ts'
import type { FeaturedMcpConnectorItem } from '../../../window-bridge/mcp-servers.ts'
import { settle } from '../../../window-bridge/result.ts'
import { listMarketplaceApps, withMoreApps } from './app-list.ts'

type AppMarketplace = {
  apps: PipedreamApp[]
  loading: boolean
  /** The long list follows the short one. */
  loadingMore: boolean
  /** Known services with an MCP server. */
  featured: FeaturedMcpConnectorItem[]
  /** Returns the function that ends it. */
  load(): () => void
  refreshFeatured(): Promise<void>
}

type Dependencies = {
  bridge: Pick<ConnectorsBridge, 'pipedreamListApps' | 'pipedreamListAppsExtended' | 'featuredList'>
  /** Asks which apps are connected. */
  syncConnected: () => Promise<void>
}

export function createAppMarketplace({ bridge, syncConnected }: Dependencies) {
  return create<AppMarketplace>((set) => ({
    apps: [],
    loading: true,
    loadingMore: false,
    featured: [],
    load() {
      // Belongs to one call of `load`, so ending one run leaves a later one untouched.
      let isOpen = true
      const loadApps = async () => {
        // Both are awaited, so the first list appears once the connected apps have been asked for.
        const [live] = await Promise.all([settle(bridge.pipedreamListApps()), syncConnected()])
        if (!isOpen) return
        // A failed request counts as an empty list, for which `listMarketplaceApps` puts in the
        // known apps.
        set({ apps: listMarketplaceApps(live.ok ? live.value : []), loading: false, loadingMore: true })
        const more = await settle(bridge.pipedreamListAppsExtended())
        if (!isOpen) return
        // If this request fails, the short list stays and only the waiting ends.
        set(({ apps }) => ({ apps: withMoreApps(apps, more.ok ? more.value : []), loadingMore: false }))
      }
      void loadApps()
      return () => {
        isOpen = false
      }
    },
    async refreshFeatured() {
      const featured = await bridge.featuredList()
      // An empty answer leaves the servers already shown in place.
      if (featured.length) set({ featured })
    },
  }))
}
