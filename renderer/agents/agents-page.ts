/** What the Agents page knows and does. Each visit has stores of its own, so that all is forgotten when the user leaves. */
import type { TarvioBridge } from '../../window-bridge/tarvio-bridge.ts'
import type { AgentFeedStore } from '../org/agent-feed.ts'
import { createAgentDrafts } from './editor/agent-drafts.ts'
import { createAgentList } from './list/agent-list.ts'

type Dependencies = { bridge: TarvioBridge; feed: AgentFeedStore; now: () => number }

export type AgentsPage = ReturnType<typeof createAgentsPage>

export function createAgentsPage({ bridge, feed, now }: Dependencies) {
  const refreshAgents = () => feed.getState().refresh()
  const useList = createAgentList({ bridge, refreshAgents, now })
  const findAgent = (agentId: string) => feed.getState().agents.find(({ id }) => id === agentId)
  const useDrafts = createAgentDrafts({ bridge, findAgent, refreshAgents })
  return { useList, useDrafts }
}
