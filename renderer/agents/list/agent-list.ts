/** What the user looks for in the list of agents, whose drawer is open, and which runs were started here. */
import { create } from 'zustand'
import type { AgentsBridge } from '../../../window-bridge/agents-bridge.ts'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import type { DeliveriesBridge } from '../../../window-bridge/deliveries-bridge.ts'
import { settle } from '../../../window-bridge/result.ts'
import { ALL_FOLDERS } from './agent-list-view.ts'

const RUN_NOW =
  'Manual run — execute your recurring task now. Produce a complete final result; Tarvio will publish the result as a delivery when complete.'
const NEWEST_DELIVERIES = 4

type State = {
  searchQuery: string
  /** A folder's filter. */
  filterDept: string
  pageSize: number
  /** From 1. A shorter list shows its last page. */
  currentPage: number
  /**
   * The page with this agent is shown, also when the agent comes later or gets another name or department, until the user looks
   * for something else.
   */
  turnedTo: string | null
  /** Whose drawer is open. */
  expandedAgent: string | null
  /** Their runs have been asked for and have not ended. */
  triggeringAgents: ReadonlySet<string>
  /** The newest ones of each agent whose drawer was open. */
  deliveriesByAgent: Readonly<Record<string, DeliveryRecord[]>>
}

type Actions = {
  search(text: string): void
  /** Choosing the chosen folder again chooses all. */
  chooseFolder(filter: string): void
  setPageSize(pageSize: number): void
  turnTo(page: number): void
  toggleDrawer(agentId: string): void
  closeDrawer(): void
  /** Another page asks to edit this agent. */
  findAndOpen(agentId: string): void
  runAgentNow(agentId: string): Promise<void>
  loadDeliveries(agentId: string): Promise<void>
  /** Answers the function that ends it. */
  followReadStates(): () => void
}

type Dependencies = {
  bridge: Pick<AgentsBridge, 'executeAgent'> & Pick<DeliveriesBridge, 'listDeliveries' | 'onDeliveryReadStateChanged'>
  refreshAgents: () => Promise<void>
  now: () => number
}

export function createAgentList({ bridge, refreshAgents, now }: Dependencies) {
  return create<State & Actions>((set, get) => {
    /** What is looked for has changed, so the list begins anew. */
    const look = (change: Partial<State>) => set({ ...change, currentPage: 1, turnedTo: null })

    return {
      searchQuery: '',
      filterDept: ALL_FOLDERS,
      pageSize: 10,
      currentPage: 1,
      turnedTo: null,
      expandedAgent: null,
      triggeringAgents: new Set(),
      deliveriesByAgent: {},

      search: (searchQuery) => look({ searchQuery }),
      chooseFolder: (filter) => look({ filterDept: filter === get().filterDept ? ALL_FOLDERS : filter }),
      setPageSize: (pageSize) => look({ pageSize }),
      turnTo: (currentPage) => set({ currentPage, turnedTo: null }),
      toggleDrawer: (agentId) =>
        set({ turnedTo: agentId, expandedAgent: agentId === get().expandedAgent ? null : agentId }),
      closeDrawer: () => set({ expandedAgent: null }),
      findAndOpen: (agentId) =>
        set({ searchQuery: '', filterDept: ALL_FOLDERS, turnedTo: agentId, expandedAgent: agentId }),

      async runAgentNow(agentId) {
        if (get().triggeringAgents.has(agentId)) return
        set({ triggeringAgents: new Set(get().triggeringAgents).add(agentId) })
        await settle(bridge.executeAgent(agentId, RUN_NOW)) // how it went shows in the agent's row
        set({ triggeringAgents: new Set([...get().triggeringAgents].filter((id) => id !== agentId)) })
        void refreshAgents()
      },
      async loadDeliveries(agentId) {
        const answer = await settle(bridge.listDeliveries({ agentId, limit: NEWEST_DELIVERIES }))
        const deliveries = answer.ok && Array.isArray(answer.value) ? answer.value : []
        set({ deliveriesByAgent: { ...get().deliveriesByAgent, [agentId]: deliveries } })
      },
      followReadStates: () =>
        bridge.onDeliveryReadStateChanged(({ agentId, deliveryIds }) => {
          const { deliveriesByAgent } = get()
          const known = deliveriesByAgent[agentId]
          if (!known || !deliveryIds?.length) return
          const deliveries = known.map((delivery) =>
            !delivery.read && deliveryIds.includes(delivery.id)
              ? { ...delivery, read: true, readAt: delivery.readAt ?? now() }
              : delivery,
          )
          set({ deliveriesByAgent: { ...deliveriesByAgent, [agentId]: deliveries } })
        }),
    }
  })
}
