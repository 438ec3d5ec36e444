/** All agents of the account, and what they have last delivered and told the user. Every page that lists agents reads it here. */
import { create } from 'zustand'
import type { AgentActivityEvent } from '../../window-bridge/agent-activity.ts'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import type { AgentsBridge } from '../../window-bridge/agents-bridge.ts'
import { settle } from '../../window-bridge/result.ts'
import { keepUnchanged } from '../state/keep-unchanged.ts'
import { reloadInTurn } from '../state/reload-in-turn.ts'

const MAX_DELIVERIES = 20
const MAX_INBOX = 20

export type AgentFeed = {
  /** In the order of the main process. */
  agents: AgentStatusRow[]
  /** Until the first answer. */
  loading: boolean
  /** Newest first, as all lists here. */
  deliveries: AgentActivityEvent[]
  agentInbox: AgentActivityEvent[]
  /** Never rejects. */
  refresh(): Promise<void>
  pushActivity(event: AgentActivityEvent): void
  dismissInboxItem(agentId: string, timestamp: number): void
  clearInboxForAgent(agentId: string): void
  /** Until the next list says otherwise. */
  zeroUnreadInboxForAgent(agentId: string): void
  /** Begins to follow the main process; only the first call does anything. */
  ensureAgentFeedInitialized(): void
}

type Dependencies = {
  bridge: Pick<AgentsBridge, 'listAgents' | 'onAgentStatusUpdate' | 'onAgentActivity'>
  /** Folders and places must fit the new list. */
  refreshDivisions: () => Promise<void>
}

export type AgentFeedStore = ReturnType<typeof createAgentFeed>

export function createAgentFeed({ bridge, refreshDivisions }: Dependencies) {
  let isInitialized = false

  const feed = create<AgentFeed>((set, get) => {
    async function load(pushed?: AgentStatusRow[]) {
      const answer = pushed ? { ok: true as const, value: pushed } : await settle(bridge.listAgents())
      const agents = answer.ok && Array.isArray(answer.value) ? answer.value : []
      set({ agents: keepUnchanged(get().agents, agents) })
      if (answer.ok) await refreshDivisions()
      set({ loading: false })
    }

    /** Each run of an agent tells of itself several times. A push holds all agents, and thousands take long to cross. */
    const reload = reloadInTurn(load)

    return {
      agents: [],
      loading: true,
      deliveries: [],
      agentInbox: [],
      refresh: () => reload(),
      pushActivity(event) {
        const { deliveries, agentInbox } = get()
        if (event.type === 'delivery') set({ deliveries: [event, ...deliveries].slice(0, MAX_DELIVERIES) })
        if (event.type !== 'inbox') return
        const isKnown = agentInbox.some((item) => isSameItem(item, event.agentId, event.timestamp))
        if (!isKnown) set({ agentInbox: [event, ...agentInbox].slice(0, MAX_INBOX) })
      },
      dismissInboxItem: (agentId, timestamp) =>
        set({ agentInbox: get().agentInbox.filter((item) => !isSameItem(item, agentId, timestamp)) }),
      // These two come with each chat that is opened, mostly for nothing; new lists would have every page drawn anew.
      clearInboxForAgent(agentId) {
        const { agentInbox } = get()
        const others = agentInbox.filter((item) => item.agentId !== agentId)
        if (others.length < agentInbox.length) set({ agentInbox: others })
      },
      zeroUnreadInboxForAgent(agentId) {
        const { agents } = get()
        const index = agents.findIndex(({ id, unreadInboxCount }) => id === agentId && unreadInboxCount > 0)
        if (index !== -1) set({ agents: agents.with(index, { ...agents[index]!, unreadInboxCount: 0 }) })
      },
      ensureAgentFeedInitialized() {
        if (isInitialized) return
        isInitialized = true
        void reload()
        bridge.onAgentStatusUpdate((agents) => void reload(agents))
      },
    }
  })
  // From the beginning: what agents have asked before is told to whoever first lists them, such as the composer for an "@".
  bridge.onAgentActivity((event) => feed.getState().pushActivity(event))
  return feed
}

function isSameItem(item: AgentActivityEvent, agentId: string, timestamp: number): boolean {
  return item.agentId === agentId && item.timestamp === timestamp
}
