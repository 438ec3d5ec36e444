/** Where an agent stands in the organisation chart: its seat, whom it reports to, and who reports to it. */
import { DEFAULT_ORG_ID } from './organisation.ts'

/** The highest seat first. */
export type OrgRole = 'executive' | 'chief' | 'manager' | 'agent'
export type SeatRef = { agentId: string; role: OrgRole; name: string }
export type OrgPosition = {
  role: OrgRole
  /**
   * Null for an executive, and wherever no filled seat is found above.
   */
  submitsTo: SeatRef | null
  peers: SeatRef[]
  reports: SeatRef[]
  divisionName?: string
  departmentName?: string
}

/** The chart as it is asked about: seats that nobody holds are null. */
export type OrgGraphSnapshot = {
  orgs: { id: string; ownerAgentId: string | null }[]
  divisions: { id: string; name: string; orgId: string; managerId: string | null }[]
  departments: { id: string; name: string; divisionId: string; managerId: string | null; agentIds: string[] }[]
  agents: { id: string; name: string }[]
}

type Department = OrgGraphSnapshot['departments'][number]

/**
 * Tries the seats from the top down: owner, division head, department manager, member. The first
 * match decides, so an agent who owns an organisation and also manages a department is shown as
 * executive only.
 */
export function resolveOrgRole(agentId: string, chart: OrgGraphSnapshot): OrgPosition {
  const { orgs, divisions, departments } = chart
  // Drops empty seats and the agent itself, so nobody appears as their own superior, peer or
  // report. An agent without an entry or a name in the chart is shown by its id.
  const seats = (agentIds: (string | null)[], role: OrgRole) =>
    agentIds
      .filter((id): id is string => Boolean(id) && id !== agentId)
      .map((id) => ({ agentId: id, role, name: chart.agents.find((agent) => agent.id === id)?.name || id }))
  const first = (id: string | null | undefined, role: OrgRole) => seats([id ?? null], role)[0] ?? null
  // A department without a manager is represented by its agents, so they do not vanish from the
  // reports of the tier above.
  const heads = (department: Department) =>
    department.managerId ? seats([department.managerId], 'manager') : seats(department.agentIds, 'agent')
  const departmentsOf = (divisionId: string) => departments.filter((unit) => unit.divisionId === divisionId)
  // A division without an orgId counts as part of the default organisation.
  const ownerOf = (orgId: string | undefined) => orgs.find(({ id }) => id === (orgId ?? DEFAULT_ORG_ID))?.ownerAgentId

  const owned = orgs.find(({ ownerAgentId }) => ownerAgentId === agentId)
  if (owned) {
    // An empty chief's seat is bridged: if x leads one division and another has no lead but a
    // department managed by y, the owner's reports are x and y.
    const reports = divisions
      .filter(({ orgId }) => orgId === owned.id)
      .flatMap(({ id, managerId }) => (managerId ? seats([managerId], 'chief') : departmentsOf(id).flatMap(heads)))
    return { role: 'executive', submitsTo: null, peers: [], reports: eachOnce(reports) }
  }

  const led = divisions.find(({ managerId }) => managerId === agentId)
  if (led) {
    // Only divisions of the same organisation count as peers.
    const others = divisions.filter(({ id, orgId }) => id !== led.id && orgId === led.orgId)
    return {
      role: 'chief',
      submitsTo: first(ownerOf(led.orgId), 'executive'),
      peers: seats(
        others.map(({ managerId }) => managerId),
        'chief',
      ),
      reports: eachOnce(departmentsOf(led.id).flatMap(heads)),
      divisionName: led.name,
    }
  }

  const managed = departments.find(({ managerId }) => managerId === agentId)
  // Managing comes before membership, so a manager who is also listed among the agents of a
  // department is still placed as manager.
  const department = managed ?? departments.find(({ agentIds }) => agentIds.includes(agentId))
  if (!department) return { role: 'agent', submitsTo: null, peers: [], reports: [] }
  const division = divisions.find(({ id }) => id === department.divisionId)
  // The chief if that seat is filled by someone else, otherwise the owner. The last ?? turns the
  // undefined of a missing division into null.
  const above = first(division?.managerId, 'chief') ?? (division && first(ownerOf(division.orgId), 'executive')) ?? null
  // Without a division the key divisionName is left out altogether.
  const place = { ...(division && { divisionName: division.name }), departmentName: department.name }
  if (managed) {
    const others = departmentsOf(managed.divisionId).filter(({ id }) => id !== managed.id)
    const peers = seats(
      others.map(({ managerId }) => managerId),
      'manager',
    )
    return { role: 'manager', submitsTo: above, peers, reports: seats(managed.agentIds, 'agent'), ...place }
  }
  // The manager may also be listed in agentIds; taken out here, they appear as the superior and
  // not as a peer too.
  const mates = department.agentIds.filter((id) => id !== department.managerId)
  const submitsTo = first(department.managerId, 'manager') ?? above
  return { role: 'agent', submitsTo, peers: seats(mates, 'agent'), reports: [], ...place }
}

/** The next filled seat above this tier, in the line of the author. Nobody judges their own work. */
export function findNextReviewer(
  authorId: string,
  tier: OrgRole,
  { orgs, divisions, departments }: OrgGraphSnapshot,
): { agentId: string; role: Exclude<OrgRole, 'agent'> } | null {
  // Membership comes first here, the reverse of resolveOrgRole: someone who works in one
  // department and manages another is reviewed along the line of the one they work in.
  const department =
    departments.find(({ agentIds }) => agentIds.includes(authorId)) ??
    departments.find(({ managerId }) => managerId === authorId)
  // Authors without a department are looked up as division heads, and below that as owners, so the
  // line can start at whichever level they hold.
  const division = department
    ? divisions.find(({ id }) => id === department.divisionId)
    : divisions.find(({ managerId }) => managerId === authorId)
  const org = division
    ? orgs.find(({ id }) => id === (division.orgId ?? DEFAULT_ORG_ID))
    : orgs.find(({ ownerAgentId }) => ownerAgentId === authorId)
  const seats = [
    { agentId: department?.managerId, role: 'manager' as const },
    { agentId: division?.managerId, role: 'chief' as const },
    { agentId: org?.ownerAgentId, role: 'executive' as const },
  ]
  // The index is the number of seats to pass over: "agent" gives 0 and keeps all three, "manager"
  // gives 1 and starts at the chief, "executive" gives 3 and leaves none, so the result is null.
  const above = seats.slice(['agent', 'manager', 'chief', 'executive'].indexOf(tier))
  // Passes over empty seats and the author: work by a manager at the tier "agent" goes to the
  // chief, or to the owner if there is no chief.
  const next = above.find(({ agentId }) => agentId && agentId !== authorId)
  return next?.agentId ? { agentId: next.agentId, role: next.role } : null
}

/**
 * Needed because one agent may head several units. The first entry stays, so x, y, x becomes x, y
 * in the same order.
 */
function eachOnce(seats: SeatRef[]): SeatRef[] {
  return seats.filter(({ agentId }, index) => seats.findIndex((seat) => seat.agentId === agentId) === index)
}
