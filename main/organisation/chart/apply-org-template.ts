/*
 * Fills one organisation's chart from a template in memory; reading and writing the files is left
 * to the caller. applyOrgTemplate walks the template's divisions in order and asks a claimFrom
 * closure for a record that already fills the slot, pushing a new one when there is none.
 * Departments are matched after their division, because only then is the division's id known. The
 * claims share a set of free records for the whole run, so the order of the template decides who
 * gets a record that two slots would match.
 */
import {
  matchesTemplateSlot,
  type OrgTemplate,
  STANDARD_AGENT_ORG_TEMPLATE,
  type TemplateSlot,
} from '../../../window-bridge/org-template.ts'
import {
  DEFAULT_ORG_ID,
  type DepartmentRecord,
  type DivisionRecord,
  type OrgRecord,
} from '../../../window-bridge/organisation.ts'

const DAILY_TOKENS = 200_000

export type Chart = { orgs: OrgRecord[]; divisions: DivisionRecord[]; departments: DepartmentRecord[] }

/**
 * Fills an organisation up with the template's divisions and departments. What is there already under the same name takes
 * its place in the template, and nothing is removed. The given chart stays as it is.
 */
export function applyOrgTemplate(
  orgId: string,
  chart: Chart,
  now: number,
  template: OrgTemplate = STANDARD_AGENT_ORG_TEMPLATE,
): Chart & { divisionsCreated: number; departmentsCreated: number } {
  const { orgs, divisions, departments } = structuredClone(chart)
  const org = orgs.find(({ id }) => id === orgId)
  if (!org) throw new Error(`Org "${orgId}" not found`)
  const time = now.toString(36)
  // lastReset is the UTC day, as in 2027-01-01. Each new department gets its own copy of this
  // object, or spending in one would count in all.
  const tokenBudget = { daily: DAILY_TOKENS, spent: 0, lastReset: new Date(now).toISOString().slice(0, 10) }
  const counts = { divisions: divisions.length, departments: departments.length }
  // A division without an orgId counts as the default organisation's, so it is a candidate only
  // when that one is filled.
  const claimDivision = claimFrom(divisions.filter((division) => (division.orgId ?? DEFAULT_ORG_ID) === orgId))
  const claimDepartment = claimFrom(departments)

  for (const [index, slot] of template.divisions.entries()) {
    let division = claimDivision(slot)
    if (division) {
      // A slot set earlier stays. The lead is tested for undefined alone, since null is a stored
      // choice of no lead that ??= would overwrite.
      division.templateSlot ??= slot.slot
      if (division.leadId === undefined) division.leadId = slot.leadId
    } else {
      // The time is in base 36, so organisation o, slot ops, time 36 and index 0 give
      // o-div-ops-10-0.
      const id = `${orgId}-div-${slot.slot}-${time}-${index}`
      const { name, slot: templateSlot, leadId } = slot
      division = { id, name, orgId, position: index, managerId: null, templateSlot, leadId }
      divisions.push(division)
    }

    const { id: divisionId } = division
    for (const [place, departmentSlot] of slot.departments.entries()) {
      // A division that was just created has a new id that no stored department carries, so all
      // its departments are created too.
      const department = claimDepartment(departmentSlot, (candidate) => candidate.divisionId === divisionId)
      if (department) {
        department.templateSlot ??= departmentSlot.slot
        continue
      }
      departments.push({
        id: `${orgId}-dept-${departmentSlot.slot}-${time}-${place}`,
        name: departmentSlot.name,
        divisionId,
        orgId,
        position: place,
        description: '',
        managerId: null,
        agentIds: [],
        workerLayout: 'stack',
        templateSlot: departmentSlot.slot,
        sharedMemory: [],
        tokenBudget: { ...tokenBudget },
        roomletRoomId: null,
        createdAt: now,
      })
    }
  }

  org.templateId ??= template.id
  org.ownerAgentId ??= null
  org.strategyLeadAgentId ??= null
  org.deliveryLeadAgentId ??= null
  return {
    orgs,
    divisions,
    departments,
    divisionsCreated: divisions.length - counts.divisions,
    departmentsCreated: departments.length - counts.departments,
  }
}

/** Each record fills one slot. Those that are added later are no candidates. */
function claimFrom<Item extends { name: string; templateSlot?: string }>(existing: Item[]) {
  const free = new Set(existing)
  return (slot: TemplateSlot, fits: (item: Item) => boolean = () => true): Item | undefined => {
    // The first free record in stored order wins, by slot or by name. String() guards against a
    // name that is no text, since the records come unchecked from the file.
    const claimed = [...free].find(
      (item) => fits(item) && (item.templateSlot === slot.slot || matchesTemplateSlot(String(item.name), slot)),
    )
    if (claimed) free.delete(claimed)
    return claimed
  }
}
