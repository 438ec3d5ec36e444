/**
 * What other folders draw in the overlay. Each is loaded when it is first shown. One that is still to be built is null here,
 * and no button leads to it.
 */
import { type ComponentType, lazy, type RefObject } from 'react'
import { PAGE_MAP } from '../dashboard/pages.ts'

type Part<Props = object> = ComponentType<Props> | null

export const DashboardLayout: Part<{ onClose: () => void }> = Object.values(PAGE_MAP).some((page) => page !== null)
  ? lazy(async () => ({ default: (await import('../dashboard/dashboard-layout.tsx')).DashboardLayout }))
  : null
export const BrowserPanel: Part = lazy(async () => ({
  default: (await import('../browser/browser-panel.tsx')).BrowserPanel,
}))
export const SkillsMarketplacePanel: Part = lazy(async () => ({
  default: (await import('../marketplace/skills-marketplace-panel.tsx')).SkillsMarketplacePanel,
}))
export const ConnectorMarketplace: Part<{ onClose: () => void }> = lazy(async () => ({
  default: (await import('../connectors/marketplace/connector-marketplace.tsx')).ConnectorMarketplace,
}))
export const OrbManagerPanel: Part = lazy(async () => ({
  default: (await import('../orbs/orb-manager-panel.tsx')).OrbManagerPanel,
}))
export const OrbPanelView: Part<{ orbId: string; onClose: () => void }> = lazy(async () => ({
  default: (await import('../orbs/orb-panel-view.tsx')).OrbPanelView,
}))
/** These open above the button that they are given, by the session store's `tabConnectorOpen` and `connectorsPopoverOpen`. */
export const TabConnectorPanel: Part<{ anchorRef: RefObject<HTMLElement | null> }> = lazy(async () => ({
  default: (await import('../sharing/tab-connector-panel.tsx')).TabConnectorPanel,
}))
export const ConnectorsPopover: Part<{ anchorRef: RefObject<HTMLElement | null> }> = lazy(async () => ({
  default: (await import('../connectors/connectors-popover.tsx')).ConnectorsPopover,
}))
