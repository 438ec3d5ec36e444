/**
 * Which page the dashboard shows, and what one view asks another page to open. A request is written before the page is
 * switched; the page that serves it sets it back to null.
 */
import { create } from 'zustand'
import type { DepartmentStore } from '../org/department-store.ts'

export type DashboardPage =
  | 'overview'
  | 'office'
  | 'board'
  | 'agents'
  | 'agent-chat'
  | 'browser'
  | 'deliveries'
  | 'traces'
  | 'history'
  | 'departments'
  | 'memory'
  | 'integrations'
  | 'sops'
  | 'settings'

/** Where other pages send the user. */
export type SettingsPane = 'providers' | 'connections'

/** The message of an agent from which the user came. */
type AgentChatFocus = { agentId: string; timestamp: number; content: string }

type Navigation = {
  activePage: DashboardPage
  pendingAgentChatId: string | null
  pendingAgentEditorId: string | null
  pendingSettingsPane: SettingsPane | null
  /** Set together with `pendingAgentChatId`. */
  pendingAgentChatFocus: AgentChatFocus | null
  pendingDeliveryFocusId: string | null
  /** Not a request: the inbox shows only this agent's deliveries for as long as it is set. */
  deliveryAgentFilter: { agentId: string; agentName: string } | null
}
type Setters = { [Field in keyof Navigation as `set${Capitalize<Field>}`]: (value: Navigation[Field]) => void }

export function createNavigationStore(departments: Pick<DepartmentStore, 'subscribe'>) {
  const useNavigation = create<Navigation & Setters>((set) => ({
    activePage: 'overview',
    pendingAgentChatId: null,
    pendingAgentEditorId: null,
    pendingSettingsPane: null,
    pendingAgentChatFocus: null,
    pendingDeliveryFocusId: null,
    deliveryAgentFilter: null,
    setActivePage: (activePage) => set({ activePage }),
    setPendingAgentChatId: (pendingAgentChatId) => set({ pendingAgentChatId }),
    setPendingAgentEditorId: (pendingAgentEditorId) => set({ pendingAgentEditorId }),
    setPendingSettingsPane: (pendingSettingsPane) => set({ pendingSettingsPane }),
    setPendingAgentChatFocus: (pendingAgentChatFocus) => set({ pendingAgentChatFocus }),
    setPendingDeliveryFocusId: (pendingDeliveryFocusId) => set({ pendingDeliveryFocusId }),
    setDeliveryAgentFilter: (deliveryAgentFilter) => set({ deliveryAgentFilter }),
  }))
  departments.subscribe((now, before) => {
    // The agent has no deliveries in another organisation.
    if (now.activeOrgId !== before.activeOrgId) useNavigation.setState({ deliveryAgentFilter: null })
  })
  return useNavigation
}
