/** Which agents the list shows: those that match the search and the chosen folder, a page at a time. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { type DepartmentView, getDepartmentDisplayName, isUnassignedDepartment } from '../../org/chart-view.ts'

export const ALL_FOLDERS = 'all'
const UNASSIGNED = 'unassigned'

export type Folder = { id: string; label: string; filter: string; agents: AgentStatusRow[] }
/** A department, or what a chief leads. */
type Place = Pick<DepartmentView, 'id' | 'name' | 'divisionName'>
export type DepartmentOf = ReadonlyMap<string, Place>

type Led = { managerId: string | null }
type Filters = { searchQuery: string; filterDept: string; turnedTo: string | null }
type Paging = { pageSize: number; currentPage: number; turnedTo: string | null }

/** By the agents' ids. */
export function findDepartments(departments: DepartmentView[], led: (Place & Led)[] = []): DepartmentOf {
  // An agent named by several departments belongs to the first of them, since later ones find its
  // id already taken.
  const found = new Map<string, Place>()
  for (const { agentIds, ...department } of departments) {
    for (const agentId of agentIds) if (!found.has(agentId)) found.set(agentId, department)
  }
  // Leading outweighs membership, so these entries overwrite those above. Departments come last:
  // whoever manages a department and also has a place in `led` gets the department.
  for (const place of [...led, ...departments]) if (place.managerId) found.set(place.managerId, place)
  return found
}

export function makeFolders(agents: AgentStatusRow[], departments: DepartmentView[], departmentOf: DepartmentOf) {
  // Agents without a place are grouped under undefined, which no department's id equals, so they
  // show only in the folder of all agents.
  const members = Map.groupBy(agents, ({ id }) => departmentOf.get(id)?.id)
  const folders = departments.map(
    (department): Folder => ({
      id: department.id,
      label: getDepartmentDisplayName(department),
      filter: filterValue(department),
      agents: members.get(department.id) ?? [],
    }),
  )
  return [{ id: ALL_FOLDERS, label: 'All agents', filter: ALL_FOLDERS, agents }, ...folders]
}

export function matchingAgents(
  agents: AgentStatusRow[],
  departmentOf: DepartmentOf,
  { searchQuery, filterDept, turnedTo }: Filters,
): AgentStatusRow[] {
  const wanted = searchQuery.toLowerCase()
  // The agent turned to passes without meeting search or folder, so pageOf can still find it after
  // a rename or a move. The order of the agents is kept.
  return agents.filter(
    ({ id, name }) =>
      id === turnedTo ||
      (name.toLowerCase().includes(wanted) &&
        (filterDept === ALL_FOLDERS || filterValue(departmentOf.get(id)) === filterDept)),
  )
}

/**
 * With 23 matches and 10 to a page there are 3 pages. An agent turned to at index 12 gives page 2,
 * rows 10 to 19, whatever currentPage says. Without one, a currentPage of 5 is cut to 3. An empty
 * list still has one page, with no rows.
 */
export function pageOf(matching: AgentStatusRow[], { pageSize, currentPage, turnedTo }: Paging) {
  const pageCount = Math.max(1, Math.ceil(matching.length / pageSize))
  const place = turnedTo === null ? -1 : matching.findIndex(({ id }) => id === turnedTo)
  const page = place < 0 ? Math.min(currentPage, pageCount) : Math.floor(place / pageSize) + 1
  return { page, pageCount, rows: matching.slice((page - 1) * pageSize, page * pageSize) }
}

/** Nobody's place has several names. */
function filterValue(department: Place | undefined): string {
  // Having no place and being in the unassigned department must give the same value, or choosing
  // that folder would miss the agents that have no entry in the map.
  return !department || isUnassignedDepartment(department) ? UNASSIGNED : department.id
}
