/** The seats of all agents, worked out once for each change of the chart: a board shows hundreds of badges. */
import { create } from 'zustand'
import {
  type OrgGraphSnapshot,
  type OrgPosition,
  type OrgRole,
  resolveOrgRole,
} from '../../window-bridge/org-positions.ts'
import type { AgentFeedStore } from './agent-feed.ts'
import type { DepartmentStore } from './department-store.ts'

/**
 * Only the seats are stored data. A position comes from a method, since it also depends on the
 * agents of the feed.
 */
type OrgPositions = {
  /** Of who holds a seat; nobody else is in it. */
  seats: Readonly<Record<string, Exclude<OrgRole, 'agent'>>>
  deriveAgentSelfAwareness(agentId: string): OrgPosition
}

type Dependencies = { departments: DepartmentStore; feed: AgentFeedStore }

/**
 * Create this before the chart is first read: seats starts empty and is filled only by a later
 * change of the department store.
 */
export function createOrgPositions({ departments, feed }: Dependencies) {
  const snapshot = (): OrgGraphSnapshot => {
    const chart = departments.getState()
    return {
      orgs: chart.orgs.map(({ id, ownerAgentId = null }) => ({ id, ownerAgentId })),
      divisions: chart.divisions.map(({ id, name, orgId = '', managerId }) => ({ id, name, orgId, managerId })),
      departments: chart.departments,
      agents: feed.getState().agents,
    }
  }
  const store = create<OrgPositions>(() => ({
    seats: {},
    deriveAgentSelfAwareness: (agentId) => resolveOrgRole(agentId, snapshot()),
  }))
  departments.subscribe((state, before) => {
    // Compared by identity, so a refresh that keeps the same arrays costs nothing. The agents are
    // not watched, as findSeats reads none of them.
    const hasChanged =
      state.orgs !== before.orgs || state.divisions !== before.divisions || state.departments !== before.departments
    if (hasChanged) store.setState({ seats: findSeats(snapshot()) })
  })
  return store
}

/** Who holds several has the highest. */
function findSeats({ orgs, divisions, departments }: OrgGraphSnapshot): OrgPositions['seats'] {
  // The order is the ranking, lowest first, because Object.fromEntries lets the last entry of a
  // key win. One who manages a department and also a division is entered as manager, then as
  // chief, and ends as chief.
  const seats: [string | null, Exclude<OrgRole, 'agent'>][] = [
    ...departments.map(({ managerId }) => [managerId, 'manager'] as const),
    ...divisions.map(({ managerId }) => [managerId, 'chief'] as const),
    ...orgs.map(({ ownerAgentId }) => [ownerAgentId, 'executive'] as const),
  ].map(([agentId, role]) => [agentId, role])
  // A seat nobody holds has no agent id, and would otherwise appear under the key "null".
  return Object.fromEntries(seats.filter(([agentId]) => agentId))
}
