/*
 * Narrows the shared agent feed to the active organisation. The agents are filtered by their
 * organisation, their ids form a set, and deliveries and inbox are filtered by that set. Each step
 * is memoised on the one before, so an unchanged feed gives the same arrays again. The actions
 * pass through unchanged and are not limited to the organisation.
 */
import { useEffect, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentActivityEvent } from '../../window-bridge/agent-activity.ts'
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import { useAgentFeedStore, useDepartmentStore } from '../stores.ts'

/** The agents of the organisation that the user looks at, with what they have told lately. */
export function useTarvioAgents() {
  // The selector makes a new object on each call; the shallow comparison limits new renders to
  // changes in these four fields.
  const feed = useAgentFeedStore(
    useShallow(({ agents, loading, deliveries, agentInbox }) => ({ agents, loading, deliveries, agentInbox })),
  )
  const activeOrgId = useDepartmentStore((state) => state.activeOrgId)
  const { refresh, dismissInboxItem, clearInboxForAgent, ensureAgentFeedInitialized } = useAgentFeedStore.getState()
  useEffect(ensureAgentFeedInitialized, [ensureAgentFeedInitialized])
  const agents = useMemo(() => agentsOfOrg(feed.agents, activeOrgId), [feed.agents, activeOrgId])
  const ids = useMemo(() => new Set(agents.map(({ id }) => id)), [agents])
  const deliveries = useMemo(() => eventsOf(feed.deliveries, ids), [feed.deliveries, ids])
  const agentInbox = useMemo(() => eventsOf(feed.agentInbox, ids), [feed.agentInbox, ids])
  return { agents, loading: feed.loading, refresh, deliveries, agentInbox, dismissInboxItem, clearInboxForAgent }
}

/** All agents while no organisation is known. */
export function agentsOfOrg(agents: AgentStatusRow[], orgId: string | null): AgentStatusRow[] {
  // An empty id counts as unknown too.
  return orgId ? agents.filter((agent) => agent.orgId === orgId) : agents
}

/**
 * An event that names no agent is kept for every organisation; one that names an agent outside the
 * set is left out.
 */
function eventsOf(events: AgentActivityEvent[], agentIds: Set<string>): AgentActivityEvent[] {
  return events.filter(({ agentId }) => !agentId || agentIds.has(agentId))
}
