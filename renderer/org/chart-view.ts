/** The organisation chart as the pages hold it: the divisions and departments of one organisation. */
import type { DepartmentRecord, DivisionRecord, SectionRecord } from '../../window-bridge/organisation.ts'
import { isNumber, isRecord, isText, listOf } from '../../window-bridge/shapes.ts'
import { compareNames } from '../state/compare-names.ts'

/**
 * The optional fields are absent, not undefined, when the stored record holds nothing sound for
 * them. managerId is different: it is there in each view, and null says that nobody leads the
 * division.
 */
export type DivisionView = Pick<
  DivisionRecord,
  'id' | 'name' | 'orgId' | 'position' | 'color' | 'templateSlot' | 'leadId'
> & {
  managerId: string | null
}

/**
 * Built from two sources: the section gives id, name and creation time, the department record
 * gives the place in the organisation. Fields marked optional in the record are left out when they
 * are unsound.
 */
export type DepartmentView = Pick<
  DepartmentRecord,
  'id' | 'name' | 'divisionId' | 'workerLayout' | 'templateSlot' | 'position'
> & {
  /** Each division begins with a department that is called General, which says nothing without it. */
  divisionName?: string
  managerId: string | null
  /** Its members, in their order. */
  agentIds: string[]
  /** The scene in which the office shows it. */
  roomletWorldId: string
  createdAt: number
}

export type Chart = { divisions: DivisionView[]; departments: DepartmentView[] }

/** By department. */
export type Worlds = Record<string, { roomletWorldId: string }>

/**
 * This id marks the place of agents without a department, whatever its name is. An agent that is
 * found in no department is also treated as coming from here when it is dragged.
 */
export const GENERAL_DEPARTMENT_ID = 'general'

/**
 * Handed out from left to right, so the order decides which scene a new department gets first.
 */
const ROOMLET_WORLDS = ['cozy-startup', 'posh-highrise', 'jungle-treehouse', 'ocean-lab', 'gear-supply']

/**
 * The two unknown lists are checked record by record further down. The sections are read as their
 * type says, so the caller must make sure that they are an array.
 */
type StoredChart = { sections: SectionRecord[]; divisions: unknown; departments: unknown }

/** All organisations when `orgId` is null. Records that somebody has edited by hand are taken as far as they are sound. */
export function buildChart(
  stored: StoredChart,
  orgId: string | null,
  worlds: Worlds,
): { chart: Chart; worlds: Worlds } {
  // Taken over all organisations, because the sections that mirror divisions must go for the
  // others too. Left in, each of them would be given a scene of its own in mergeSections.
  const all = toDivisionViews(stored.divisions)
  // A division without an orgId belongs to no organisation and appears only when no filter is set.
  const divisions = orgId ? all.filter((division) => division.orgId === orgId) : all
  // Merged before the filter by organisation, since the caller writes the returned worlds over the
  // stored ones. Merging only the departments of one organisation would drop the scenes of the
  // others.
  const merged = mergeSections(
    filterDivisionMirrorSections(stored.sections, all),
    recordsIn(stored.departments),
    worlds,
  )
  const names = new Map(divisions.map(({ id, name }) => [id, name]))
  // A department whose record names no division carries its own id as divisionId. No division has
  // that id, because such sections were removed above, so it drops out as soon as an organisation
  // is chosen.
  const departments = merged.departments
    .filter(({ divisionId }) => !orgId || names.has(divisionId))
    .map((department) => {
      const divisionName = names.get(department.divisionId)
      return divisionName === undefined ? department : { ...department, divisionName }
    })
  // Sorted a second time because divisionName changes both rank and shown name. A department with
  // an id of its own, called General, ranks first without it; with divisionName "Sales" it sorts
  // among the others as "Sales".
  return { chart: { divisions, departments: departments.sort(generalFirst) }, worlds: merged.worlds }
}

/** Each division has a section of its own, which is no department. */
export function filterDivisionMirrorSections<Section extends { id: string }>(
  sections: Section[],
  divisions: { id: string }[],
): Section[] {
  const ids = new Set(divisions.map(({ id }) => id))
  return sections.filter(({ id }) => !ids.has(id))
}

export function mergeSections(
  sections: SectionRecord[],
  records: Record<string, unknown>[],
  worlds: Worlds,
): { departments: DepartmentView[]; worlds: Worlds } {
  // If two records share an id, the later one counts.
  const recordOf = new Map(records.map((record) => [record.id, record]))
  // This includes scenes of departments that are gone. They are left out of the result, and so
  // become free only at the next call, once the caller has stored it.
  const inUse = new Set(Object.values(worlds).map(({ roomletWorldId }) => roomletWorldId))
  const kept: Worlds = {}
  const departments = sections.map((section, index) => {
    // With all five scenes taken they repeat by place in the list: the section at index 7 gets 7 %
    // 5 = 2, the jungle-treehouse.
    const free = ROOMLET_WORLDS.find((world) => !inUse.has(world)) ?? ROOMLET_WORLDS[index % ROOMLET_WORLDS.length]!
    // A scene that was stored earlier wins over a free one, so a department keeps its look when
    // others come or go.
    const roomletWorldId = (Object.hasOwn(worlds, section.id) && worlds[section.id]?.roomletWorldId) || free
    // Marked at once, or the next section without a stored scene would be given the same one.
    inUse.add(roomletWorldId)
    kept[section.id] = { roomletWorldId }
    return toDepartmentView(section, recordOf.get(section.id) ?? {}, roomletWorldId)
  })
  return { departments: departments.sort(generalFirst), worlds: kept }
}

function toDivisionViews(divisions: unknown): DivisionView[] {
  // A record without a text as id or name is dropped as a whole, while an unsound optional field
  // costs only that field: spreading false adds nothing. leadId is passed on unless undefined, so
  // null survives. A missing position counts as 0 and sorts before 1; equal positions stay in
  // stored order.
  return recordsIn(divisions)
    .filter((record): record is DivisionRecord & Record<string, unknown> => isText(record.id) && isText(record.name))
    .map(({ id, name, orgId, position, color, managerId, templateSlot, leadId }) => ({
      id,
      name,
      managerId: isText(managerId) ? managerId : null,
      ...(isText(orgId) && { orgId }),
      ...(isNumber(position) && { position }),
      ...(isText(color) && { color }),
      ...(isText(templateSlot) && { templateSlot }),
      ...(leadId !== undefined && { leadId }),
    }))
    .sort((one, other) => (one.position ?? 0) - (other.position ?? 0))
}

/** The record knows the order of the workers; the section may still list who has a seat by now. */
function toDepartmentView(
  section: SectionRecord,
  record: Record<string, unknown>,
  roomletWorldId: string,
): DepartmentView {
  const { divisionId, managerId, agentIds, workerLayout, templateSlot, position } = record
  // A list that is not made up of texts is passed over entirely: first the record, then the
  // section, then nobody.
  const members = isTexts(agentIds) ? agentIds : isTexts(section.agentIds) ? section.agentIds : []
  return {
    id: section.id,
    name: section.name,
    agentIds: [...members],
    divisionId: isText(divisionId) ? divisionId : section.id,
    managerId: isText(managerId) ? managerId : null,
    roomletWorldId,
    createdAt: section.createdAt,
    ...((workerLayout === 'stack' || workerLayout === 'peers') && { workerLayout }),
    ...(isText(templateSlot) && { templateSlot }),
    ...(isNumber(position) && { position }),
  }
}

const isTexts = listOf(isText)

/**
 * Negative when the first comes earlier. The rank decides between the place of the unassigned (0)
 * and real departments (1); names are compared only when the ranks are equal.
 */
function generalFirst(one: DepartmentView, other: DepartmentView): number {
  const rank = (department: DepartmentView) => (isUnassignedDepartment(department) ? 0 : 1)
  return rank(one) - rank(other) || compareNames(getDepartmentDisplayName(one), getDepartmentDisplayName(other))
}

/**
 * Anything but an array gives an empty list, and entries without a text as id are left out.
 */
function recordsIn(list: unknown): (Record<string, unknown> & { id: string })[] {
  const isNamed = (record: unknown): record is Record<string, unknown> & { id: string } =>
    isRecord(record) && isText(record.id)
  return Array.isArray(list) ? list.filter(isNamed) : []
}

// ---- what the pages ask of it

export function getAgentDepartment(departments: DepartmentView[], agentId: string): DepartmentView | null {
  // Looks only at the lists of workers, so a manager who is in none gets null. If an agent is
  // listed twice, the first department in the given order wins.
  return departments.find(({ agentIds }) => agentIds.includes(agentId)) ?? null
}

/** Who works there: also its manager, who is in no list of workers. */
export function staffOf({ agentIds, managerId }: DepartmentView): string[] {
  // The manager comes first when added. Otherwise the department's own array is returned, not a
  // copy, so callers must not change it.
  return managerId && !agentIds.includes(managerId) ? [managerId, ...agentIds] : agentIds
}

export function isValidDepartmentId(departments: DepartmentView[], departmentId: string): boolean {
  return departmentId !== '' && departments.some(({ id }) => id === departmentId)
}

type NamedDepartment = { id: string; name: string; divisionName?: string } | null | undefined

export function isUnassignedDepartment(department: NamedDepartment): boolean {
  // The id decides alone, even when the department has been renamed.
  if (!department || department.id === GENERAL_DEPARTMENT_ID) return true
  // Both names must say nothing. "General" in the division "Sales" is a real department; "General"
  // without a divisionName is not, since the missing name is read as empty.
  return isCatchAll(department.name) && isCatchAll(department.divisionName ?? '')
}

export function getDepartmentDisplayName(department: NamedDepartment): string {
  if (!department || isUnassignedDepartment(department)) return 'Unassigned'
  const { name, divisionName } = department
  // "General" in "Sales" is shown as "Sales", while "Leads" in "Sales" stays "Leads".
  return divisionName && isCatchAll(name) ? divisionName : name
}

/** Nobody's place, or one that is not known. */
function isCatchAll(name: string): boolean {
  // Case and outer blanks don't matter: " General " counts too.
  return ['general', 'unassigned', ''].includes(name.trim().toLowerCase())
}
