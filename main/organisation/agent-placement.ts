/**
 * Puts each agent where it belongs: among the workers of a department, in the sections of the pages, on the board and in the
 * registry of departments. The user moves one to a section; which department that means is decided here.
 */
import { DEFAULT_ORG_ID, type DepartmentRecord, type SectionRecord } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import type { AgentSections } from '../agents/manager/organisation.ts'
import type { Chart } from './chart/apply-org-template.ts'
import { migrateOrgChart } from './chart/migrate-org-chart.ts'
import { emptySeatsOf, isAgentInAnyManagerSeat, mapHoldersToPlaces, type SeatPlace } from './chart/seats.ts'
import { migrateOrgBoardTemplate } from './chart/seed-org-template.ts'
import type { ChartAgent, ChartServices } from './chart-services.ts'
import { GENERAL_SECTION_ID } from './sections.ts'

const GENERAL_DEPARTMENT_ID = 'general'

export class AgentPlacement implements AgentSections {
  readonly #services: ChartServices

  constructor(services: ChartServices) {
    this.#services = services
  }

  // ---- before and after the agents are loaded

  migrateOrgChart(): void {
    migrateOrgChart({ ...this.#services, accountFolder: this.#services.locateAccountFolder() })
  }

  migrateOrgBoardTemplate(): void {
    migrateOrgBoardTemplate({ ...this.#services, accountFolder: this.#services.locateAccountFolder() })
  }

  loadSections(): void {
    this.#services.sections.loadSections()
  }

  loadBoardConfig(): void {
    this.#services.agentBoard.loadBoardConfig()
  }

  /** Each loaded agent is listed in its section, and has a seat or works in a department of its own organisation. */
  syncSectionMembership(): void {
    this.#services.departmentRegistry.changeAtOnce(() => this.#syncSectionMembership())
  }

  #syncSectionMembership() {
    const { sections, agentManager, orgFiles } = this.#services
    const agents = [...agentManager().agents]
    sections.tidy(new Set(agents.map(({ config }) => config.id)))
    const chart = this.#readWholeChart()
    const workplaces = new Map(
      chart.departments.flatMap((department) => (department.agentIds ?? []).map((agentId) => [agentId, department])),
    )
    const seats = mapHoldersToPlaces(chart)
    let hasChanged = false
    for (const agent of agents) {
      const department = workplaces.get(agent.config.id)
      const seat = seats.get(agent.config.id)
      if (seat || department) this.#followChart(agent, seat, department)
      if (this.#settle(agent, chart, Boolean(seat || department))) hasChanged = true
    }
    if (hasChanged) orgFiles.write('departments.json', chart.departments)
    sections.saveSections()
  }

  /** The app may have ended after the chart was written and before the agent was. */
  #followChart(agent: ChartAgent, seat: SeatPlace | undefined, department: DepartmentRecord | undefined) {
    const { config } = agent
    const before = [config.orgId, config.divisionId, config.departmentId].join()
    if (seat) this.#changePlace(config, seat)
    else if (department) this.#noteDepartment(config, department)
    if ([config.orgId, config.divisionId, config.departmentId].join() !== before) agent.save()
  }

  /** Answers whether it has got a department. */
  #settle(agent: ChartAgent, chart: Chart, hasPlace: boolean): boolean {
    const { sections } = this.#services
    const { config } = agent
    const section = sections.getSection(config.sectionId) ?? sections.ensureGeneralSection()
    if (config.sectionId !== section.id) {
      config.sectionId = section.id
      agent.save()
    }
    if (!section.agentIds.includes(config.id)) section.agentIds.push(config.id)
    const department = hasPlace ? undefined : this.#findOwnDepartment(config, chart)
    const hasEntered = department !== undefined && enterWorkerList(chart.departments, config.id, department)
    if (hasEntered) {
      this.#noteDepartment(config, department)
      // The catch-all section would name it wrongly.
      if (section.id === GENERAL_SECTION_ID && department.divisionId !== section.id) config.sectionId = department.id
      agent.save()
      sections.listAgentIn(config.id, [config.sectionId, department.id])
    }
    this.#enterRegistry(config)
    return hasEntered
  }

  // ---- sections

  ensureGeneralSection(): SectionRecord {
    return this.#services.sections.ensureGeneralSection()
  }

  listOrganisationIds(): string[] {
    return this.#services.orgFiles.listOrgs().map(({ id }) => id)
  }

  getSection(sectionId: string): SectionRecord | undefined {
    return this.#services.sections.getSection(sectionId)
  }

  /** The ids of the standard units end with the time at which each device has made its own. */
  findCounterpart(sectionId: string): SectionRecord | undefined {
    const [, unit] = /^(.+-(?:div|dept)-[a-z_]+-)[0-9a-z]+-\d+$/.exec(sectionId) ?? []
    return (
      this.getSection(sectionId) ?? this.#services.sections.getSections().find(({ id }) => unit && id.startsWith(unit))
    )
  }

  ensureSection(name: string, orgId = DEFAULT_ORG_ID): SectionRecord {
    return this.findSectionsByName(name, orgId)[0] ?? this.#services.sections.createSection(name)
  }

  /** A name such as "Marketing" stands in each organisation; only the given one is searched. */
  findSectionsByName(name: string, orgId: string): SectionRecord[] {
    const wanted = name.toLowerCase()
    return this.listSectionsOf(orgId).filter((section) => section.name.toLowerCase() === wanted)
  }

  /** Also those that stand for no part of any organisation. */
  listSectionsOf(orgId: string): SectionRecord[] {
    const { sections, orgFiles } = this.#services
    const foreign = new Set(
      [...orgFiles.listDivisions(), ...orgFiles.readOrgDepartments()]
        .filter((unit) => (unit.orgId ?? DEFAULT_ORG_ID) !== orgId)
        .map(({ id }) => id),
    )
    return sections.getSections().filter(({ id }) => !foreign.has(id))
  }

  getSectionForAgent(agentId: string): SectionRecord | null {
    const { sections, agentManager } = this.#services
    const sectionId = agentManager().agents.get(agentId)?.config.sectionId
    const own = sectionId === undefined ? undefined : sections.getSection(sectionId)
    return own ?? sections.findSectionListing(agentId) ?? null
  }

  findSectionListing(agentId: string): SectionRecord | undefined {
    return this.#services.sections.findSectionListing(agentId)
  }

  // ---- agents

  /**
   * After its section was changed, by its maker, an update or the user's cloud. Its seat, if it has one, it leaves only for
   * whoever sends it to work in another department.
   */
  placeAgent(config: AgentConfig, { leavesSeat = false } = {}): void {
    const { sections, orgFiles, agentBoard } = this.#services
    const section = sections.getSection(config.sectionId) ?? sections.ensureGeneralSection()
    const chart = this.#readWholeChart()
    const current = chart.departments.find(({ agentIds }) => agentIds?.includes(config.id))
    const seat = mapHoldersToPlaces(chart).get(config.id)
    const found = findDepartmentOfSection(section.id, chart.departments)
    const isForeign = found && (found.orgId ?? DEFAULT_ORG_ID) !== (config.orgId || DEFAULT_ORG_ID)
    // A seat keeps its holder in its organisation, and the catch-all section takes nobody away from theirs.
    const wanted = isForeign && (seat || section.id === GENERAL_SECTION_ID) ? undefined : found
    const department = wanted ?? current ?? (seat ? undefined : this.#findOwnDepartment(config, chart))
    if (seat && wanted && leavesSeat && section.id !== sectionOfSeat(seat)) {
      this.moveAgent(config.id, section.id)
      return
    }
    if (seat) this.#changePlace(config, seat)
    else if (department) {
      if (enterWorkerList(chart.departments, config.id, department)) {
        orgFiles.write('departments.json', chart.departments)
      }
      this.#noteDepartment(config, department)
    }
    sections.listAgentIn(config.id, department ? [section.id, department.id] : [section.id])
    sections.saveSections()
    agentBoard.addAgent(config.id)
    this.#enterRegistry(config)
  }

  /**
   * It has got a seat there. With the organisation that it has left it is not to be deleted, and lists name it with what it
   * leads.
   */
  followSeat(agent: ChartAgent, place: SeatPlace): void {
    this.#changePlace(agent.config, place)
    agent.config.sectionId = sectionOfSeat(place)
    agent.save()
  }

  /** The user or an agent moves it: it leaves its seat, and works where it is sent. */
  moveAgentToSection(agentId: string, sectionId: string): void {
    this.moveAgent(agentId, sectionId)
    this.#services.agentManager().broadcastStatus()
  }

  /** The same for one of many, after which the pages are told once. */
  moveAgent(agentId: string, sectionId: string): void {
    const { sections, orgFiles, agentManager } = this.#services
    const section = sections.getSection(sectionId)
    if (!section) throw new Error(`Section "${sectionId}" not found`)
    const chart = this.requireChart()
    const department = findDepartmentOfSection(sectionId, chart.departments)
    if (!department) throw new Error(`Division "${section.name}" has no departments — create one first`)
    const emptiedSeats = emptySeatsOf(chart, agentId)
    enterWorkerList(chart.departments, agentId, department)
    // First the new place: when the disk is full, nobody is left without any.
    orgFiles.write('departments.json', chart.departments)
    if (emptiedSeats > 0) {
      orgFiles.write('orgs.json', chart.orgs)
      orgFiles.write('divisions.json', chart.divisions)
    }
    sections.listAgentIn(agentId, [sectionId, department.id])
    sections.saveSections()

    const agent = agentManager().agents.get(agentId)
    if (!agent) return
    agent.config.sectionId = sectionId
    this.#noteDepartment(agent.config, department)
    if (agent.config.cronPaused) agent.config.cronPaused = false
    agentManager().records.saveMoved(agentId)
  }

  /** It has lost its seat or department, and works in another one of its own organisation. */
  settleAgent(agent: ChartAgent): void {
    const { sections, orgFiles } = this.#services
    const chart = this.requireChart()
    const hasPlace = chart.departments.some(({ agentIds }) => agentIds?.includes(agent.config.id))
    if (this.#settle(agent, chart, hasPlace)) orgFiles.write('departments.json', chart.departments)
    sections.saveSections()
  }

  /** By their own records: who has a seat may be listed nowhere. */
  listAgentsOfSection(sectionId: string): string[] {
    const agents = Array.from(this.#services.agentManager().agents, ({ config }) => config)
    return agents.filter((config) => config.sectionId === sectionId).map(({ id }) => id)
  }

  /** Its section is gone. Department and seat, if it has one, stay. */
  leaveSection(agentId: string): void {
    const { sections, agentManager } = this.#services
    const chart = this.readChart()
    const department = chart.departments.find(({ agentIds }) => agentIds?.includes(agentId))
    const sectionId = department?.id ?? sectionOfSeat(mapHoldersToPlaces(chart).get(agentId))
    sections.ensureGeneralSection()
    sections.listAgentIn(agentId, [sectionId]) // or no list would show it
    sections.saveSections()
    const agent = agentManager().agents.get(agentId)
    if (!agent) return
    agent.config.sectionId = sectionId
    agent.save()
  }

  removeAgent(agentId: string): void {
    const { sections, agentBoard, departmentRegistry, orgFiles } = this.#services
    sections.listAgentIn(agentId, [])
    sections.saveSections()
    agentBoard.removeAgent(agentId)
    const department = departmentRegistry.getDepartmentForAgent(agentId)
    if (department) departmentRegistry.removeAgent(department.id, agentId)
    const { departments } = this.#readWholeChart()
    if (leaveWorkerLists(departments, agentId)) orgFiles.write('departments.json', departments)
  }

  isAgentInAnyManagerSeat(agentId: string): boolean {
    return isAgentInAnyManagerSeat(agentId, this.readChart())
  }

  /** For views. */
  readChart(): Chart {
    const { orgFiles } = this.#services
    const [orgs, divisions, departments] = [
      orgFiles.readOrgs(),
      orgFiles.readDivisions(),
      orgFiles.readOrgDepartments(),
    ]
    return { orgs, divisions, departments }
  }

  /** For changes; throws when a file can't be read. */
  requireChart(): Chart {
    const { orgFiles } = this.#services
    return {
      orgs: orgFiles.requireOrgs(),
      divisions: orgFiles.requireDivisions(),
      departments: orgFiles.requireDepartments(),
    }
  }

  /** Empty while a part of it can't be read: who has a seat might be taken for somebody without a place. */
  #readWholeChart(): Chart {
    try {
      return this.requireChart()
    } catch (error) {
      this.#services.log(`[sections] agents are not placed: ${errorMessage(error)}`)
      return { orgs: [], divisions: [], departments: [] }
    }
  }

  /** Never one of another organisation, even where the section lies there. */
  #findOwnDepartment(config: AgentConfig, chart: Chart): DepartmentRecord | undefined {
    const ownOrgId = chart.orgs.some(({ id }) => id === config.orgId) ? config.orgId : DEFAULT_ORG_ID
    const isOwn = ({ orgId = DEFAULT_ORG_ID }: { orgId?: string }) => orgId === ownOrgId
    const own = chart.departments.filter(isOwn)
    const divisions = chart.divisions.filter(isOwn)
    const general = divisions.find(({ name }) => name?.toLowerCase() === 'general') ?? divisions[0]
    return (
      findDepartmentOfSection(config.sectionId, own) ??
      own.find(({ id }) => id === config.departmentId) ??
      (general && findDepartmentOfSection(general.id, own)) ??
      own[0]
    )
  }

  #noteDepartment(config: AgentConfig, { id, divisionId, orgId = DEFAULT_ORG_ID }: DepartmentRecord) {
    config.departmentId = id
    this.#changePlace(config, { orgId, divisionId: divisionId ?? config.sectionId })
  }

  /** Its channels change with it, and its own memories come along. */
  #changePlace(config: AgentConfig, to: SeatPlace) {
    const { channelSeeder, organisationMemories, log } = this.#services
    const from = { orgId: config.orgId || DEFAULT_ORG_ID, divisionId: config.divisionId }
    Object.assign(config, to)
    if (from.orgId === to.orgId && from.divisionId === config.divisionId) return
    try {
      channelSeeder().onAgentMoved(config.id, from, to)
    } catch (error) {
      log(`[channel-seeder] onAgentMoved failed: ${errorMessage(error)}`)
    }
    if (from.orgId === to.orgId) return
    try {
      organisationMemories.moveAgentMemories(config.id, from.orgId, to.orgId)
    } catch (error) {
      log(`[memory] the memories of ${config.id} stay behind: ${errorMessage(error)}`)
    }
  }

  /** The registry does not know the departments of the chart: their agents stand in its catch-all one. */
  #enterRegistry({ id, departmentId, isManager }: AgentConfig) {
    const { departmentRegistry, log } = this.#services
    const role = isManager ? 'manager' : 'worker'
    try {
      const isKnown = departmentRegistry.getDepartment(departmentId) !== null
      departmentRegistry.assignAgent(isKnown ? departmentId : GENERAL_DEPARTMENT_ID, id, isKnown ? role : 'worker')
    } catch (error) {
      log(`[departments] assignAgent failed for ${id}: ${errorMessage(error)}`)
    }
  }
}

const sectionOfSeat = (place?: SeatPlace): string => place?.departmentId ?? place?.divisionId ?? GENERAL_SECTION_ID

/** The department itself, or the first one of the division, that the section stands for. */
function findDepartmentOfSection(sectionId: string, departments: DepartmentRecord[]): DepartmentRecord | undefined {
  if (sectionId === undefined) return undefined
  return (
    departments.find(({ id }) => id === sectionId) ??
    departments
      .filter(({ divisionId }) => divisionId === sectionId)
      .sort((one, other) => (one.position || 0) - (other.position || 0))[0]
  )
}

/** Answers whether that changed anything. */
function enterWorkerList(departments: DepartmentRecord[], agentId: string, target: DepartmentRecord): boolean {
  const hasLeft = leaveWorkerLists(
    departments.filter((other) => other !== target),
    agentId,
  )
  if (target.agentIds?.includes(agentId)) return hasLeft
  target.agentIds = [...(target.agentIds ?? []), agentId]
  return true
}

function leaveWorkerLists(departments: DepartmentRecord[], agentId: string): boolean {
  const left = departments.filter(({ agentIds }) => agentIds?.includes(agentId))
  for (const department of left) department.agentIds = department.agentIds?.filter((id) => id !== agentId) ?? []
  return left.length > 0
}
