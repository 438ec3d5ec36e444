/** What other folders draw in the overlay. Each is loaded when it is first shown. */
import { lazy } from 'react'

export const DashboardLayout = lazy(async () => ({
  default: (await import('../dashboard/dashboard-layout.tsx')).DashboardLayout,
}))
export const BrowserPanel = lazy(async () => ({
  default: (await import('../browser/browser-panel.tsx')).BrowserPanel,
}))
export const SkillsMarketplacePanel = lazy(async () => ({
  default: (await import('../marketplace/skills-marketplace-panel.tsx')).SkillsMarketplacePanel,
}))
export const ConnectorMarketplace = lazy(async () => ({
  default: (await import('../connectors/marketplace/connector-marketplace.tsx')).ConnectorMarketplace,
}))
export const OrbManagerPanel = lazy(async () => ({
  default: (await import('../orbs/orb-manager-panel.tsx')).OrbManagerPanel,
}))
export const OrbPanelView = lazy(async () => ({
  default: (await import('../orbs/orb-panel-view.tsx')).OrbPanelView,
}))
/** These open above the button that they are given, by the session store's `tabConnectorOpen` and `connectorsPopoverOpen`. */
export const TabConnectorPanel = lazy(async () => ({
  default: (await import('../sharing/tab-connector-panel.tsx')).TabConnectorPanel,
}))
export const ConnectorsPopover = lazy(async () => ({
  default: (await import('../connectors/connectors-popover.tsx')).ConnectorsPopover,
}))
