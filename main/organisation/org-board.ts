/**
 * The chart by its names, as people and models speak of it. Each name is looked up in one organisation only: "Marketing" stands
 * in nearly all of them.
 */
import { DEFAULT_ORG_ID, type DepartmentRecord } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import type { AgentPlaces, NewAgentPlace } from '../agents/manager/organisation.ts'
import { noteOtherModel } from '../agents/manager/record/loose-requests.ts'
import type { AgentPlacement } from './agent-placement.ts'
import type { ChartServices } from './chart-services.ts'
import type { ManagerSeats } from './manager-seats.ts'
import type { OrgChartOperations } from './org-chart-operations.ts'

export type NamedDivision = { id: string; name: string; orgId: string }
export type NamedDepartment = { id: string; name: string; divisionId: string; divisionName: string; orgId: string }
/**
 * `executive` is the seat at the head of the organisation and needs no `scopeName`; the other two
 * scopes throw without one.
 */
type Seat = { scope: 'executive' | 'division' | 'department'; scopeName?: string | undefined }
type DepartmentName = { departmentName: string; divisionName?: string | undefined }
type NewWorker = DepartmentName & { name: string; role: string; model?: string | undefined; isManager?: boolean }

type Dependencies = ChartServices & {
  placement: AgentPlacement
  managerSeats: ManagerSeats
  orgChartOperations: OrgChartOperations
}

export class OrgBoard implements AgentPlaces {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- looking up

  resolveDivisionByNameForOrg(name: string, orgId: string): NamedDivision | null {
    const wanted = toKey(name)
    // Upper and lower case don't matter. Only the name asked for is trimmed; stored names are
    // compared as they stand. If two divisions share a name, the first is taken.
    const found = this.#listDivisions(orgId).find((division) => division.name.toLowerCase() === wanted)
    return wanted && found ? { id: found.id, name: found.name, orgId } : null
  }

  /**
   * Null means no match and `ambiguous` more than one. If both Sales and Product have a
   * "Marketing", the bare name is ambiguous, while with the division name "sales" it leads to the
   * one in Sales.
   */
  resolveDepartmentByNameForOrg(
    name: string,
    orgId: string,
    divisionName?: string,
  ): NamedDepartment | 'ambiguous' | null {
    const wanted = toKey(name)
    if (!wanted) return null
    const divisions = this.#listDivisions(orgId)
    // Several divisions can share a name, so all that match are kept. Without a division name none
    // is excluded.
    const allowed = divisions.filter((division) => !divisionName || division.name.toLowerCase() === toKey(divisionName))
    // The first two matches are enough to tell none, one and several apart.
    const [found, another] = this.#listDepartments(orgId).filter(
      (department) =>
        department.name?.toLowerCase() === wanted &&
        (!divisionName || allowed.some(({ id }) => id === department.divisionId)),
    )
    if (!found) return null
    if (another) return 'ambiguous'
    const division = divisions.find(({ id }) => id === found.divisionId)
    return {
      id: found.id,
      name: found.name,
      divisionId: found.divisionId,
      divisionName: division?.name ?? '',
      orgId,
    }
  }

  /** The seats and workers of an organisation, with their names. */
  snapshotOrgBoard(orgId: string) {
    const { orgFiles, agentManager } = this.#dependencies
    const { agents } = agentManager()
    // Null both for an empty seat and for an agent that no longer exists. Among the workers below,
    // the id then stands in place of the name.
    const nameOf = (agentId: string | null | undefined) => agents.get(agentId ?? '')?.config.name ?? null
    const orgs = orgFiles.listOrgs()
    // An unknown id falls back to the first organisation, and with none at all to an empty one
    // made from the id. From here on `org.id` counts, which may differ from `orgId`.
    const org = orgs.find(({ id }) => id === orgId) ?? orgs[0] ?? { id: orgId, name: orgId, ownerAgentId: null }
    // Sorted once for all divisions, as the filter by division below keeps the order. A department
    // whose division isn't in this organisation doesn't appear.
    const departments = this.#listDepartments(org.id).sort(byPosition)
    return {
      org: {
        id: org.id,
        name: org.name,
        ownerAgentId: org.ownerAgentId ?? null,
        ownerAgentName: nameOf(org.ownerAgentId),
      },
      divisions: this.#listDivisions(org.id)
        .sort(byPosition)
        .map((division) => ({
          id: division.id,
          name: division.name,
          managerId: division.managerId ?? null,
          managerAgentName: nameOf(division.managerId),
          departments: departments
            .filter(({ divisionId }) => divisionId === division.id)
            .map(({ id, name, managerId, agentIds = [] }) => ({
              id,
              name,
              managerId: managerId ?? null,
              managerAgentName: nameOf(managerId),
              workers: agentIds.map((agentId) => ({ id: agentId, name: nameOf(agentId) ?? agentId })),
            })),
        })),
    }
  }

  // ---- changing. What can't be done is thrown, as a sentence for whoever has asked.

  createDepartmentInDivisionByName(name: string, divisionName: string, orgId: string): NamedDepartment {
    // The division must exist already; a wrong name throws before anything is made.
    const division = this.#requireDivision(divisionName, orgId)
    const made = this.#dependencies.orgChartOperations.createDepartmentInDivision(name, division.id)
    return { id: made.id, name: made.name, divisionId: division.id, divisionName: division.name, orgId }
  }

  moveAgentToDepartmentByName(agentId: string, { departmentName, divisionName }: DepartmentName, orgId: string) {
    const { placement, agentManager } = this.#dependencies
    const department = this.#requireDepartment(departmentName, orgId, divisionName)
    // Read before the move, so that the answer can name the department the agent came from.
    const fromDepartmentId = agentManager().agents.get(agentId)?.config.departmentId ?? null
    placement.moveAgentToSection(agentId, department.id)
    return { fromDepartmentId, toDepartmentId: department.id, toDivisionId: department.divisionId }
  }

  /** When it can't have the manager's seat, it works in the department all the same. */
  async createAgentInDepartmentByName(
    { name, role, model, departmentName, divisionName, isManager }: NewWorker,
    maker: Pick<AgentConfig, 'spawnedBy' | 'spawnedByName'> & { orgId: string },
  ) {
    const { managerSeats, agentManager, log } = this.#dependencies
    if (!name.trim()) throw new Error('Agent name is required.')
    // Looked up before the agent is made, so a wrong or ambiguous department name leaves no agent
    // behind.
    const department = this.#requireDepartment(departmentName, maker.orgId, divisionName)
    // `maker` is spread first, so the fields named after it win.
    const agent = await agentManager().records.createAgent({
      ...maker,
      name,
      role,
      model,
      sectionId: department.id,
      departmentId: department.id,
      divisionId: department.divisionId,
      isManager: isManager === true,
    })
    // Starts as what was asked for and ends as what was reached: a failed assignment turns it to
    // false, and the answer tells the asker so.
    let asManager = isManager === true
    try {
      if (asManager) managerSeats.assignManager('department', department.id, agent.id)
    } catch (error) {
      log(`[create_agent_in_dept] assignManager failed: ${errorMessage(error)}`)
      asManager = false
    }
    // Passed on only if there is something to say; otherwise the answer has no `note` at all.
    const note = noteOtherModel(model, agent).trim()
    return {
      agentId: agent.id,
      agentName: agent.name,
      departmentId: department.id,
      departmentName: department.name,
      divisionId: department.divisionId,
      divisionName: department.divisionName,
      asManager,
      ...(note && { note }),
    }
  }

  assignAgentAsManagerByName(agentId: string, { scope, scopeName = '' }: Seat, orgId: string) {
    const scopeId = this.#findSeat(scope, scopeName, orgId)
    // The seats know the head of an organisation as `org`. The answer keeps the word the caller
    // used.
    this.#dependencies.managerSeats.assignManager(scope === 'executive' ? 'org' : scope, scopeId, agentId)
    return { scope, scopeId }
  }

  /** A division or department of that name; where there is neither, a new division. Without an organisation: a section. */
  findPlaceForNewAgent(departmentName: string, orgId: string | null): NewAgentPlace {
    const { placement, sections, orgChartOperations } = this.#dependencies
    // Without an organisation the place is a section only, and the answer has no `divisionId`.
    if (!orgId) {
      const { id, name } = placement.ensureSection(departmentName)
      return { sectionId: id, departmentName: name }
    }
    const isWanted = ({ name }: { name?: string }) => name?.toLowerCase() === toKey(departmentName)
    // A division goes before a department of the same name. Departments aren't searched at all
    // once a division is found.
    const division = this.#listDivisions(orgId).find(isWanted)
    // Where several departments have the name, the one with the lowest position is taken; unlike
    // the lookup by name, this reports no ambiguity.
    const department = division ? undefined : this.#listDepartments(orgId).sort(byPosition).find(isWanted)
    const { id, name } = division ?? department ?? orgChartOperations.createDivision(departmentName, orgId)
    // For department d1 in division v1 the section is d1 and the division v1. For a division,
    // found or new, both are its own id. The name shown by the section is preferred to that of the
    // chart.
    return {
      sectionId: id,
      divisionId: department?.divisionId ?? id,
      departmentName: sections.getSection(id)?.name ?? name,
    }
  }

  // ----

  #findSeat(scope: Seat['scope'], scopeName: string, orgId: string): string {
    // The head of an organisation falls back to the first one if the id is unknown. Divisions and
    // departments have no such fallback and throw instead.
    if (scope === 'executive') {
      const orgs = this.#dependencies.orgFiles.listOrgs()
      const org = orgs.find(({ id }) => id === orgId) ?? orgs[0]
      if (!org) throw new Error('No org available')
      return org.id
    }
    if (scope === 'division') {
      if (!scopeName.trim()) throw new Error('division scope requires scopeName (division name)')
      return this.#requireDivision(scopeName, orgId).id
    }
    if (!scopeName.trim()) throw new Error('department scope requires scopeName (dept name)')
    const department = this.resolveDepartmentByNameForOrg(scopeName, orgId)
    // There is no division name to narrow the search here, so a department name that occurs twice
    // can't be used for a seat.
    if (department === 'ambiguous') throw new Error(`Department "${scopeName}" exists in multiple divisions.`)
    if (!department) throw new Error(`Department "${scopeName}" not found`)
    return department.id
  }

  #requireDivision(name: string, orgId: string): NamedDivision {
    const division = this.resolveDivisionByNameForOrg(name, orgId)
    if (!division) throw new Error(`Division "${name}" not found`)
    return division
  }

  /**
   * Turns both ways of failing into errors, so its callers can rely on exactly one department.
   */
  #requireDepartment(name: string, orgId: string, divisionName?: string): NamedDepartment {
    const department = this.resolveDepartmentByNameForOrg(name, orgId, divisionName)
    if (!department) throw new Error(`Department "${name}" not found`)
    if (department !== 'ambiguous') return department
    throw new Error(`Department "${name}" exists in multiple divisions. Pass divisionName to disambiguate.`)
  }

  #listDivisions(orgId: string) {
    return this.#dependencies.orgFiles.listDivisions().filter((division) => division.orgId === orgId)
  }

  #listDepartments(orgId: string): DepartmentRecord[] {
    const departments = this.#dependencies.orgFiles.readOrgDepartments()
    // A department without an organisation counts as one of the default organisation. The filter
    // makes a new array, so callers can sort it without reordering the list it came from.
    return departments.filter((department) => (department.orgId ?? DEFAULT_ORG_ID) === orgId)
  }
}

const toKey = (name: string) => name.trim().toLowerCase()

/**
 * A missing position counts as 0, and equal positions keep their stored order. Positions 2, none
 * and 1 become none, 1, 2.
 */
const byPosition = (one: { position?: number }, other: { position?: number }) =>
  (one.position || 0) - (other.position || 0)
