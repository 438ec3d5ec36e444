/**
 * Changes the organisation chart: organisations, divisions and departments are made, renamed, moved and deleted. What can't be
 * done is refused before anything is written; when a file can't be written, those before it get their old content back.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { STANDARD_AGENT_ORG_TEMPLATE } from '../../window-bridge/org-template.ts'
import type { DivisionLead, DivisionRecord, OrgRecord } from '../../window-bridge/organisation.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { idSlug } from '../agents/manager/record/agent-ids.ts'
import type { AgentPlacement } from './agent-placement.ts'
import { applyOrgTemplate, type Chart } from './chart/apply-org-template.ts'
import { createGeneralDepartment } from './chart/general-department.ts'
import type { OrgFileName } from './chart/org-files.ts'
import { mapHoldersToPlaces } from './chart/seats.ts'
import type { ChartServices } from './chart-services.ts'
import { checkName } from './check-name.ts'
import { type DivisionDeletion, deleteDivision } from './delete-division.ts'
import type { ManagerSeats } from './manager-seats.ts'
import { normalizePowerups } from './section-powerups.ts'
import { GENERAL_SECTION_ID } from './sections.ts'

type Dependencies = ChartServices & { placement: AgentPlacement; managerSeats: ManagerSeats }
/**
 * `before` is what the file gets back if a later step throws, so it must be the list as it was
 * read, untouched by the change.
 */
type WriteRecords = (file: OrgFileName, records: readonly object[], before: readonly object[]) => void

export class OrgChartOperations {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- organisations

  createOrg(givenName: string, templateId?: string): OrgRecord {
    const { orgFiles, sections, channelSeeder, agentManager, now, log } = this.#dependencies
    const name = checkName(givenName, 'Org')
    const chart = this.#requireListedChart()
    const createdAt = now()
    // Checked only against the other organisations; the id of the division below is built from it.
    const id = freeId('org', createdAt, chart.orgs)
    const org: OrgRecord = { id, name, createdAt }
    // A new organisation starts with one division and a department in it, so `#findEntrance` has a
    // place to offer to whoever moves in.
    const division = {
      id: `${id}-general`,
      name: 'General',
      orgId: id,
      position: 0,
      powerups: normalizePowerups(undefined, createdAt),
      createdAt,
    }
    // If the third write throws, the divisions get their old list back first, then the
    // organisations, and createOrg fails as a whole.
    this.#together('createOrg', (write) => {
      write('orgs.json', [...chart.orgs, org], chart.orgs)
      write('divisions.json', [...chart.divisions, division], chart.divisions)
      const departments = [...chart.departments, createGeneralDepartment(division, createdAt)]
      write('departments.json', departments, chart.departments)
      sections.addMissingMirrors()
    })
    // The template is applied only once the organisation stands, outside `#together`: an error in
    // it is logged and createOrg still returns the organisation. With another template id, or
    // none, only the general division is made.
    if (templateId === STANDARD_AGENT_ORG_TEMPLATE.id) {
      try {
        // The chart is read again here, because the template must build on the records just
        // written; `chart` still holds the lists without the new organisation.
        const filled = applyOrgTemplate(id, this.#dependencies.placement.requireChart(), createdAt)
        orgFiles.write('orgs.json', filled.orgs)
        orgFiles.write('divisions.json', filled.divisions)
        orgFiles.write('departments.json', filled.departments)
        sections.addMissingMirrors()
        // Set after the last step that can throw, so the caller sees a template id only if the
        // template went in completely.
        org.templateId = templateId
      } catch (error) {
        log(`[orgboard-template] createOrg(${id}) failed to apply template: ${errorMessage(error)}`)
      }
    }
    this.#tellChannels('ensureMainForOrg', () => channelSeeder().ensureMainForOrg(id))
    // Asked of the files instead of using `division`, since the template may have added more
    // divisions, and each needs its channel.
    for (const made of orgFiles.listDivisions().filter(({ orgId }) => orgId === id)) {
      this.#tellChannels('ensureDivisionChannel', () => channelSeeder().ensureDivisionChannel(made.id))
    }
    agentManager().broadcastStatus()
    return org
  }

  /**
   * The record is changed inside the list that was read, and the whole list is written back. The
   * id stays, so divisions, departments and agents that refer to the organisation need no change.
   */
  renameOrg(orgId: string, givenName: string): Pick<OrgRecord, 'id' | 'name' | 'createdAt'> {
    const { orgFiles, agentManager } = this.#dependencies
    const name = checkName(givenName, 'Org')
    const orgs = orgFiles.requireListedOrgs()
    const org = find(orgs, orgId, 'Org')
    org.name = name
    orgFiles.write('orgs.json', orgs)
    agentManager().broadcastStatus()
    return { id: org.id, name, createdAt: org.createdAt }
  }

  /** Of hundreds of agents one goes after the other, and the rest of the app gets its turn in between. */
  async deleteOrg(orgId: string): Promise<{
    deletedAgentIds: string[]
    deletedDivisionIds: string[]
    deletedDepartmentIds: string[]
  }> {
    const { orgFiles, sections, placement, channelSeeder, managerSeats, agentManager, log } = this.#dependencies
    const deleted = new Set<string>()
    const deleteAgent = (agentId: string) => {
      if (deleted.has(agentId)) return
      // Noted before the attempt, so the second pass does not try the same agent again, even when
      // the first attempt threw.
      deleted.add(agentId)
      // One agent that can't be deleted must not keep the others, or the organisation itself, from
      // going.
      try {
        agentManager().deleteAgent(agentId)
      } catch (error) {
        log(`[deleteOrg] failed to delete agent ${agentId}: ${errorMessage(error)}`)
      }
    }
    // This first reading also does the refusing: an unknown, last or default organisation throws
    // here, before any agent is touched.
    for (const agentId of this.#findWhatGoesWithOrg(orgId).agents) {
      deleteAgent(agentId)
      await nextTurn()
    }
    // The chart may have changed meanwhile.
    const { chart, org, divisions, departments, isDoomed, agents } = this.#findWhatGoesWithOrg(orgId)
    // Agents that came in during the first pass are caught here. From the second reading to the
    // end nothing is awaited, so no other task can change the chart between what was read and what
    // is written.
    for (const agentId of agents) deleteAgent(agentId)
    // The ids of divisions and departments are section ids as well, which is why one union serves
    // for the sections here and for the agents below.
    sections.removeSections(divisions.union(departments))
    // Written from the bottom up, the organisation last: if the departments or divisions can't be
    // written, the organisation is still listed and deleteOrg can be called for it again.
    orgFiles.write('departments.json', without(orgFiles.requireDepartments(), departments)) // the agents have left them
    orgFiles.write('divisions.json', without(chart.divisions, divisions))
    orgFiles.write('orgs.json', without(chart.orgs, new Set([orgId])))
    // Agents that were not deleted, such as those of another organisation, may still be placed in
    // a section that is gone; they leave it here.
    for (const sectionId of divisions.union(departments)) {
      for (const agentId of placement.listAgentsOfSection(sectionId)) placement.leaveSection(agentId)
    }
    // Somebody of another organisation may have had a seat here.
    const units = [...chart.divisions.filter(isDoomed), ...chart.departments.filter(isDoomed)]
    // The holders come from the records read before the writes, because the files no longer name
    // them. Empty seats are skipped in the loop.
    const holders = [org.ownerAgentId, org.strategyLeadAgentId, org.deliveryLeadAgentId]
    for (const agentId of [...holders, ...units.map(({ managerId }) => managerId)]) {
      if (agentId) managerSeats.resumeAfterSeat(agentId)
    }
    this.#tellChannels('onOrgDeleted', () => channelSeeder().onOrgDeleted(orgId))
    agentManager().broadcastStatus()
    return {
      deletedAgentIds: [...deleted],
      deletedDivisionIds: [...divisions],
      deletedDepartmentIds: [...departments],
    }
  }

  /**
   * Refuses or gathers, but changes nothing, so deleteOrg can call it once before the agents go
   * and again after.
   */
  #findWhatGoesWithOrg(orgId: string) {
    const chart = this.#requireListedChart()
    const org = find(chart.orgs, orgId, 'Org')
    if (chart.orgs.length <= 1) throw new Error('Cannot delete the last organization')
    if (org.isDefault) throw new Error('Cannot delete the default organization')
    const divisions = new Set(chart.divisions.filter((division) => division.orgId === orgId).map(({ id }) => id))
    // A unit goes if it names the organisation or lies in one of its divisions. A department
    // without `orgId` whose `divisionId` is `org-rs-general` thus goes with the organisation that
    // owns that division. Agent configs are judged by the same test.
    const isDoomed = (unit: { orgId?: string; divisionId?: string }) =>
      unit.orgId === orgId || divisions.has(unit.divisionId ?? '')
    const departments = new Set(chart.departments.filter(isDoomed).map(({ id }) => id))
    // An agent that names another listed organisation stays, even if its division is one of those
    // deleted. One whose `orgId` is empty or names no listed organisation goes by its division.
    const otherOrgs = new Set(chart.orgs.map(({ id }) => id).filter((id) => id !== orgId))
    // Holders are looked up in the whole chart. In the sort below a holder counts 1 and anybody
    // else 0, so holders end up at the back and the order is otherwise kept.
    const holders = mapHoldersToPlaces(chart)
    const agents = [...this.#dependencies.agentManager().agents]
      .filter(({ config }) => isDoomed(config) && !otherOrgs.has(config.orgId ?? ''))
      .map(({ config }) => config.id)
      // Those who review go last: an author who is still there would ask the user to decide in their place.
      .sort((one, other) => Number(holders.has(one)) - Number(holders.has(other)))
    return { chart, org, divisions, departments, isDoomed, agents }
  }

  moveAgentToOrg(agentId: string, orgId: string): { divisionId: string; divisionName: string } {
    const { agentManager, orgFiles, placement } = this.#dependencies
    const agent = agentManager().agents.get(agentId)
    if (!agent) throw new Error(`Agent "${agentId}" not found.`)
    // An agent without an organisation counts as one of the default organisation, so moving it
    // there is refused as well.
    if ((agent.config.orgId || DEFAULT_ORG_ID) === orgId) {
      throw new Error(`Agent "${agent.config.name}" is already in this org.`)
    }
    const org = orgFiles.requireListedOrgs().find(({ id }) => id === orgId)
    if (!org) throw new Error(`Target org "${orgId}" not found.`)
    const division = this.#findEntrance(orgId)
    if (!division) throw new Error(`Org "${org.name}" has no divisions yet — create one first.`)
    // The place comes first: if this throws, the agent's `orgId` is neither changed nor saved
    // below.
    placement.moveAgent(agentId, division.id)
    agent.config.orgId = orgId
    agent.save()
    agentManager().broadcastStatus()
    return { divisionId: division.id, divisionName: division.name }
  }

  // ---- divisions

  createDivision(givenName: string, orgId?: string, options: { leadId?: DivisionLead | null } = {}): DivisionRecord {
    const { sections, channelSeeder, agentManager, now } = this.#dependencies
    const name = checkName(givenName, 'Division')
    const chart = this.#requireListedChart()
    // Only an organisation that was named is looked up; without one, the first listed organisation
    // takes the division further down.
    if (orgId) find(chart.orgs, orgId, 'Org')
    const { leadId = null } = options
    // The options come from a page, where the type promises nothing at run time. A missing lead
    // has become null by now and passes.
    if (leadId !== null && leadId !== 'strategy' && leadId !== 'delivery') {
      throw new Error(`createDivision: invalid leadId — got ${JSON.stringify(leadId)}`)
    }
    const org = orgId || chart.orgs[0]?.id || DEFAULT_ORG_ID
    const createdAt = now()
    // Divisions and departments share the ids of the sections, so a new id must be free in both
    // lists.
    const id = freeId(idSlug(name), createdAt, [...chart.divisions, ...chart.departments])
    // Positions count within one organisation, so the divisions of the others are left out.
    const position = nextPosition(chart.divisions.filter((division) => division.orgId === org))
    const division = {
      id,
      name,
      orgId: org,
      position,
      leadId,
      powerups: normalizePowerups(undefined, createdAt),
      createdAt,
    }
    this.#together('createDivision', (write) => {
      write('divisions.json', [...chart.divisions, division], chart.divisions)
      // The division gets a department at once, as `#findEntrance` prefers divisions that have
      // one.
      const department = { ...createGeneralDepartment(division, createdAt), agentIds: [] }
      write('departments.json', [...chart.departments, department], chart.departments)
      sections.addMissingMirrors()
    })
    this.#tellChannels('onDivisionCreated', () => channelSeeder().onDivisionCreated(id))
    // `chart` was read before the new department was written, and `#settleStranded` needs just
    // that older state.
    this.#settleStranded(org, chart)
    agentManager().broadcastStatus()
    return { id, name, orgId: org, position, leadId }
  }

  renameDivision(divisionId: string, givenName: string): { id: string; name: string } {
    const { orgFiles, sections, channelSeeder, agentManager } = this.#dependencies
    const name = checkName(givenName, 'Division')
    const before = orgFiles.requireDivisions()
    find(before, divisionId, 'Division')
    // A new list with a copied record leaves `before` as it was; with the name changed in place
    // there would be no old name to write back.
    const renamed = before.map((division) => (division.id === divisionId ? { ...division, name } : division))
    this.#together('renameDivision', (write) => {
      write('divisions.json', renamed, before)
      // A division without a section is renamed in the file alone. If updating the section throws,
      // the file gets the old name back.
      if (sections.getSection(divisionId)) sections.updateSection(divisionId, { name })
    })
    this.#tellChannels('onDivisionRenamed', () => channelSeeder().onDivisionRenamed(divisionId, name))
    agentManager().broadcastStatus()
    return { id: divisionId, name }
  }

  deleteDivision(divisionId: string, options?: { force?: boolean }): DivisionDeletion {
    return deleteDivision(this.#dependencies, divisionId, options)
  }

  // ---- departments

  createDepartmentInDivision(givenName: string, divisionId: string) {
    const { sections, placement, agentManager, now } = this.#dependencies
    const name = checkName(givenName, 'Department')
    const chart = placement.requireChart()
    const division = find(chart.divisions, divisionId, 'Division')
    const createdAt = now()
    const id = freeId(idSlug(name), createdAt, [...chart.divisions, ...chart.departments])
    const position = nextPosition(chart.departments.filter((department) => department.divisionId === divisionId))
    const general = createGeneralDepartment(division, createdAt)
    // The general department serves as the pattern for what ties a department to its division and
    // organisation. The fields named after the spread replace its own, so their order matters.
    const department = { ...general, id, name, position, description: '', agentIds: [] }
    this.#together('createDepartmentInDivision', (write) => {
      write('departments.json', [...chart.departments, department], chart.departments)
      sections.addMissingMirrors()
    })
    this.#settleStranded(department.orgId, chart)
    agentManager().broadcastStatus()
    return { id, name, divisionId, orgId: department.orgId, position }
  }

  /**
   * Takes the department's people along: the departments file is written first, then each agent is
   * saved, then the sections and channels follow. If an agent can't be saved, the file gets its
   * old content back and the move is refused.
   */
  moveDepartmentToDivision(departmentId: string, divisionId: string): { movedAgentIds: string[] } {
    const { orgFiles, sections, placement, channelSeeder, agentManager } = this.#dependencies
    const { divisions, departments } = placement.requireChart()
    const division = find(divisions, divisionId, 'Division')
    const department = find(departments, departmentId, 'Department')
    // Refused only when both sides name an organisation and the names differ. If the department
    // has none, it takes that of the division below.
    if (department.orgId && division.orgId && department.orgId !== division.orgId) {
      const [from, to] = [
        `"${departmentId}" is in org "${department.orgId}"`,
        `"${divisionId}" is in org "${division.orgId}"`,
      ]
      throw new Error(`Cross-org move blocked: department ${from}, target division ${to}`)
    }
    // Without this, the department would be counted among its own neighbours and slip to the end
    // of its division.
    if (department.divisionId === divisionId) return { movedAgentIds: [] }

    // A deep copy, because `Object.assign` changes a record inside `departments` itself, and the
    // old content would be lost for the way back.
    const before = structuredClone(departments)
    const oldDivisionId = department.divisionId
    const neighbours = departments.filter((other) => other.divisionId === divisionId)
    Object.assign(department, {
      divisionId,
      position: nextPosition(neighbours),
      orgId: division.orgId ?? department.orgId,
    })
    orgFiles.write('departments.json', departments)
    // `managerId` may be missing and then stands in the set as undefined or null, which matches no
    // agent.
    const members = new Set([...(department.agentIds ?? []), department.managerId])
    // A chief keeps the department that it has worked in, but belongs to the division of its seat.
    const moved = [...agentManager().agents].filter(
      ({ config: { id, ...place } }) =>
        members.has(id) || (place.departmentId === departmentId && !placement.isAgentInAnyManagerSeat(id)),
    )
    // Kept in the order of `moved`, since the way back finds each agent's old place by its index.
    const places = moved.map(({ config: { divisionId, sectionId } }) => ({ divisionId, sectionId }))
    try {
      for (const agent of moved) {
        agent.config.divisionId = divisionId
        // Only a section that stood for the old division changes. An agent whose section is the
        // department itself, say, keeps it.
        if (agent.config.sectionId === oldDivisionId) agent.config.sectionId = divisionId
        agent.save()
      }
    } catch (error) {
      for (const [index, { config }] of moved.entries()) Object.assign(config, places[index])
      orgFiles.write('departments.json', before)
      throw new Error(`Failed to cascade agent configs: ${errorMessage(error)}`)
    }
    const movedAgentIds = moved.map(({ config }) => config.id)
    // The sections are touched only after every agent has been saved, so a failed move has nothing
    // to take back in them.
    for (const { config } of moved) sections.listAgentIn(config.id, [config.sectionId, departmentId])
    if (moved.length > 0) {
      sections.saveSections()
      this.#tellChannels('onDepartmentMoved', () =>
        channelSeeder().onDepartmentMoved(movedAgentIds, oldDivisionId ?? null, divisionId),
      )
    }
    agentManager().broadcastStatus()
    return { movedAgentIds }
  }

  /**
   * Nobody loses their place with it: the people of a department go on in their own organisation, and who is only listed in
   * the section keeps department and seat. The list of a division stays as long as the division does.
   */
  deleteSection(sectionId: string): void {
    if (sectionId === GENERAL_SECTION_ID) throw new Error('Cannot delete the general section')
    const { orgFiles, sections, placement, agentManager } = this.#dependencies
    const before = orgFiles.requireDepartments()
    const department = before.find(({ id }) => id === sectionId)
    const section = sections.getSection(sectionId)
    // An id that names nothing is passed over without an error, and so is the section of a
    // division, which has to stay.
    if (!department && (!section || orgFiles.requireDivisions().some(({ id }) => id === sectionId))) return
    // Collected before the department is removed, as its record is the only one here that names
    // its members and manager. With members a and b, manager c, and a section that lists b and d,
    // `people` is a, b and c, and `others` is d.
    const people = new Set([...(department?.agentIds ?? []), department?.managerId])
    const others = new Set([...(section?.agentIds ?? []), ...placement.listAgentsOfSection(sectionId)]).difference(
      people,
    )
    this.#together('deleteSection', (write) => {
      if (department) write('departments.json', without(before, new Set([sectionId])), before)
      sections.removeSections(new Set([sectionId]))
    })
    // The department must be out of the file by now: `#findEntrance` would otherwise still count
    // its division as staffed because of it.
    for (const agentId of people) if (agentId) this.#giveNewPlace(agentId)
    for (const agentId of others) placement.leaveSection(agentId)
    agentManager().broadcastStatus()
  }

  /**
   * Tries the entrance of the agent's own organisation first. If there is none, or the move
   * throws, `settleAgent` has to find a place; an agent that no longer exists is skipped.
   */
  #giveNewPlace(agentId: string) {
    const { placement, agentManager, log } = this.#dependencies
    const agent = agentManager().agents.get(agentId)
    if (!agent) return
    const entrance = this.#findEntrance(agent.config.orgId || DEFAULT_ORG_ID)
    try {
      if (entrance) return placement.moveAgent(agentId, entrance.id)
    } catch (error) {
      log(`[deleteSection] no new department for ${agentId}: ${errorMessage(error)}`)
    }
    placement.settleAgent(agent)
  }

  // ----

  #requireListedChart(): Chart {
    const { placement, orgFiles } = this.#dependencies
    // The listed organisations must come after the spread, so that they replace any that the
    // placement's chart brings along.
    return { ...placement.requireChart(), orgs: orgFiles.requireListedOrgs() }
  }

  /** Agents whose organisation had no department until now have had no place. */
  #settleStranded(organisation: string, before: Chart) {
    // `before` has to be the chart without the new department. In the current one the new
    // department itself would be found, and the agents would never be settled.
    if (before.departments.some(({ orgId }) => orgId === organisation)) return
    this.#dependencies.placement.syncSectionMembership()
  }

  /** Where somebody who comes into an organisation is put first. */
  #findEntrance(orgId: string): DivisionRecord | undefined {
    const { orgFiles } = this.#dependencies
    const divisions = orgFiles.listDivisions().filter((division) => division.orgId === orgId)
    const staffed = new Set(orgFiles.readOrgDepartments().map(({ divisionId }) => divisionId)) // the others take nobody in
    const open = divisions.filter(({ id }) => staffed.has(id))
    // A staffed division called General, in upper or lower case, comes first, then the first
    // staffed one, then the first of all. With a staffed Sales and a General without departments,
    // Sales is chosen. The result is undefined only if the organisation has no division.
    return open.find(({ name }) => name.toLowerCase() === 'general') ?? open[0] ?? divisions[0]
  }

  /**
   * Runs `work` as one change: if anything in it throws, the files written so far and the sections
   * go back to their old state, and the error goes on under the name of the operation. `work` must
   * not be asynchronous, since nothing here waits for it.
   */
  #together(operation: string, work: (write: WriteRecords) => void) {
    const { orgFiles, sections, log } = this.#dependencies
    const sectionsBefore = sections.getSections()
    const undo: (() => void)[] = []
    try {
      work((file, records, before) => {
        orgFiles.write(file, records)
        // Noted only after the write has succeeded, so a write that throws adds no step of its
        // own. The newest step goes to the front and is undone first.
        undo.unshift(() => orgFiles.write(file, before))
      })
    } catch (error) {
      for (const step of undo) {
        // Each step has its own try: one file that can't be put back must not keep the others from
        // it, nor replace the error that is reported.
        try {
          step()
        } catch (failure) {
          log(`[${operation}] not undone: ${errorMessage(failure)}`)
        }
      }
      sections.restoreSections(sectionsBefore)
      throw new Error(`${operation} failed: ${errorMessage(error)}`)
    }
  }

  /**
   * Called once the records are written. A channel that fails must not make a finished change look
   * refused, so the error ends in the log.
   */
  #tellChannels(what: string, hook: () => void) {
    try {
      hook()
    } catch (error) {
      this.#dependencies.log(`[channel-seeder] ${what} failed: ${errorMessage(error)}`)
    }
  }
}

/** Names without Latin letters and records made at once would otherwise share their ids. */
function freeId(start: string, now: number, taken: { id: string }[]): string {
  const ids = new Set(taken.map(({ id }) => id))
  // The time in base 36 keeps the id short: `org` at 1000 gives `org-rs`. If that is taken,
  // `org-rs-1` is tried, then `org-rs-2`, until one is free.
  const id = `${start}-${now.toString(36)}`
  let free = id
  for (let count = 1; ids.has(free); count++) free = `${id}-${count.toString(36)}`
  return free
}

/**
 * Gives back the record itself, not a copy: renameOrg and moveDepartmentToDivision change it and
 * then write the list it belongs to.
 */
function find<Item extends { id: string }>(items: Item[], id: string, kind: string): Item {
  const item = items.find((candidate) => candidate.id === id)
  if (!item) throw new Error(`${kind} "${id}" not found`)
  return item
}

/**
 * Makes a new list, so the one passed in can still serve as the old content. Ids that are not in
 * the list do no harm.
 */
const without = <Item extends { id: string }>(items: Item[], ids: ReadonlySet<string>) =>
  items.filter(({ id }) => !ids.has(id))

/**
 * One more than the highest position, so gaps stay open: 0 and 2 give 3. A missing position counts
 * as 0. The empty list needs its own case, because `Math.max()` of nothing is -Infinity.
 */
const nextPosition = (units: { position?: number }[]) =>
  units.length === 0 ? 0 : Math.max(...units.map(({ position }) => position ?? 0)) + 1
