/** The dashboard's pages. Each is loaded when it is first shown. */
import { type ComponentType, lazy } from 'react'
import { type IconDrawing, icons } from '../kit/index.ts'
import type { DashboardPage } from '../state/navigation-store.ts'
import { BrainIcon, ChatsIcon } from './rail-icons.tsx'

/**
 * What one button of the rail needs. Its `id` becomes the active page on a click, and the type
 * makes sure that `PAGE_MAP` has a component for it.
 */
export type RailItem = { id: DashboardPage; label: string; icon: IconDrawing }

/**
 * The `Record` type demands an entry for every `DashboardPage`, so a new id fails the type check
 * until its page is added here. `lazy` expects a default export, while these modules export by
 * name, hence the wrapping into `default`. The calls stand outside of any component because a
 * `lazy` made during a render would be a new component each time and lose its state. `deliveries`
 * and `history` come from one module, which is loaded once for both.
 */
export const PAGE_MAP: Record<DashboardPage, ComponentType> = {
  overview: lazy(async () => ({ default: (await import('../org/overview/overview.tsx')).Overview })),
  office: lazy(async () => ({ default: (await import('../org/office/office.tsx')).Office })),
  board: lazy(async () => ({ default: (await import('../org/board/org-board.tsx')).OrgBoard })),
  agents: lazy(async () => ({ default: (await import('../agents/agents.tsx')).Agents })),
  'agent-chat': lazy(async () => ({ default: (await import('../channels/chat-layout.tsx')).ChatLayout })),
  browser: lazy(async () => ({ default: (await import('../browser/browser-picker.tsx')).BrowserPicker })),
  deliveries: lazy(async () => ({ default: (await import('../deliveries/delivery-inbox.tsx')).Deliveries })),
  traces: lazy(async () => ({ default: (await import('../automation/traces.tsx')).Traces })),
  history: lazy(async () => ({ default: (await import('../deliveries/delivery-inbox.tsx')).History })),
  departments: lazy(async () => ({ default: (await import('../org/departments/departments.tsx')).Departments })),
  memory: lazy(async () => ({ default: (await import('../memory/memory-page-view.tsx')).MemoryPageView })),
  integrations: lazy(async () => ({ default: (await import('../desk/integrations.tsx')).Integrations })),
  sops: lazy(async () => ({ default: (await import('../desk/sops.tsx')).SOPs })),
  settings: lazy(async () => ({ default: (await import('../settings/page/settings.tsx')).Settings })),
}

/** Over the Office page while its scene is edited. */
export const EditorSidebar = lazy(async () => ({
  default: (await import('../org/office/editor-sidebar.tsx')).EditorSidebar,
}))

/**
 * The rail shows the entries in this order. `history`, `departments`, `integrations` and `sops`
 * have a page but no entry, so the rail does not lead to them. The entry labelled Activity opens
 * `traces`, although its icon is the one called history.
 */
export const RAIL_ITEMS: RailItem[] = [
  { id: 'overview', label: 'Overview', icon: icons.tiles },
  { id: 'office', label: 'Office', icon: icons.office },
  { id: 'board', label: 'Org Chart', icon: icons.network },
  { id: 'agents', label: 'Agents', icon: icons.people },
  { id: 'agent-chat', label: 'Chat', icon: ChatsIcon },
  { id: 'browser', label: 'Browsers', icon: icons.chrome },
  { id: 'deliveries', label: 'Deliveries', icon: icons.mail },
  { id: 'traces', label: 'Activity', icon: icons.history },
  { id: 'memory', label: 'Memory', icon: BrainIcon },
]
/**
 * Kept out of the list because the rail draws it separately, at its foot.
 */
export const SETTINGS_ITEM: RailItem = { id: 'settings', label: 'Settings', icon: icons.settings }
