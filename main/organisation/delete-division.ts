/** Deletes a division with its departments. Their people go on in another department, of their own organisation if it has one. */
import { DEFAULT_ORG_ID, type DepartmentRecord, type DivisionRecord } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AgentPlacement } from './agent-placement.ts'
import type { Chart } from './chart/apply-org-template.ts'
import type { ChartServices } from './chart-services.ts'
import type { ManagerSeats } from './manager-seats.ts'

const GENERAL_ID = 'general'

type Dependencies = ChartServices & { placement: AgentPlacement; managerSeats: ManagerSeats }

/**
 * `migratedAgentIds` holds those who were really moved. In a forced deletion somebody can be
 * missing from it, because both attempts to move them failed.
 */
export type DivisionDeletion = {
  id: string
  deletedDepartmentIds: string[]
  migratedAgentIds: string[]
  fallbackDepartmentId: string
  forced: boolean
}

/**
 * People are moved first, then the records go, then what still points to them is cleared. A move
 * that throws therefore stops the deletion while the division and its departments are still in the
 * chart.
 */
export function deleteDivision(
  dependencies: Dependencies,
  divisionId: string,
  options: { force?: boolean } = {},
): DivisionDeletion {
  const { placement, sections, agentManager, channelSeeder, managerSeats, log } = dependencies
  const forced = options.force === true
  const chart = placement.requireChart()
  const division = chart.divisions.find(({ id }) => id === divisionId)
  if (!division) throw new Error(`Division "${divisionId}" not found`)
  const doomed = chart.departments.filter((department) => belongsTo(department, divisionId))
  const fallback = chooseFallback(division, chart)
  const { agents } = agentManager()
  // A manager may also be listed among the workers; the Set below makes sure that nobody is moved
  // twice.
  const people = doomed.flatMap(({ agentIds = [], managerId }) => [...agentIds, managerId ?? ''])

  const migratedAgentIds: string[] = []
  // A deleted one may still have a seat.
  for (const agentId of new Set(people.filter((id) => agents.get(id)))) {
    if (movePerson(dependencies, agentId, fallback, forced)) migratedAgentIds.push(agentId)
  }
  const deletedDepartmentIds = doomed.map(({ id }) => id)
  removeRecords(dependencies, divisionId, deletedDepartmentIds, fallback)
  // By now the sections of the division are gone, except a general one that was made again.
  // Whoever placement still counts in a removed section leaves it here.
  for (const sectionId of [divisionId, ...deletedDepartmentIds]) {
    if (sections.getSection(sectionId)) continue // the general one
    for (const agentId of placement.listAgentsOfSection(sectionId)) placement.leaveSection(agentId)
  }
  // Comes after the removal of the record, because `resumeAfterSeat` returns early for somebody
  // who still has a seat.
  if (division.managerId) managerSeats.resumeAfterSeat(division.managerId)

  // The chart is already written at this point, so trouble with the channels is logged and doesn't
  // make the deletion fail.
  try {
    channelSeeder().onDivisionDeleted(divisionId)
  } catch (error) {
    log(`[channel-seeder] onDivisionDeleted failed: ${errorMessage(error)}`)
  }
  agentManager().broadcastStatus()
  return {
    id: divisionId,
    deletedDepartmentIds,
    migratedAgentIds,
    fallbackDepartmentId: fallback?.id ?? GENERAL_ID,
    forced,
  }
}

/**
 * A department also belongs to the division when it has the division's own id, whatever its
 * `divisionId` says.
 */
const belongsTo = ({ id, divisionId }: DepartmentRecord, division: string) => divisionId === division || id === division

/**
 * Looks in the division's own organisation first and then in all of them. The result is undefined
 * only if no department remains, and people then go to the general one.
 */
function chooseFallback(division: DivisionRecord, { divisions, departments }: Chart): DepartmentRecord | undefined {
  const remaining = departments.filter((department) => !belongsTo(department, division.id))
  const leadership = divisions.filter(({ id, templateSlot }) => id !== division.id && templateSlot === 'leadership')
  const choose = (candidates: DepartmentRecord[]) => {
    const coordination = candidates.filter(
      ({ templateSlot, name }) => templateSlot === 'coordination' || name?.trim().toLowerCase() === 'coordination',
    )
    // Leadership divisions of every organisation are in the list, so the first one that contains a
    // candidate counts. A coordination department there is preferred, then any coordination
    // department, then the first candidate.
    const first = leadership.find(({ id }) => candidates.some(({ divisionId }) => divisionId === id))
    return coordination.find(({ divisionId }) => divisionId === first?.id) ?? coordination[0] ?? candidates[0]
  }
  const isOwn = ({ orgId }: DepartmentRecord) => (orgId ?? DEFAULT_ORG_ID) === (division.orgId ?? DEFAULT_ORG_ID)
  return choose(remaining.filter(isOwn)) ?? choose(remaining)
}

/** Without `forced`, somebody who can't be moved keeps the division from being deleted. */
function movePerson(
  dependencies: Dependencies,
  agentId: string,
  fallback: DepartmentRecord | undefined,
  forced: boolean,
): boolean {
  const { placement, log } = dependencies
  try {
    if (fallback) placement.moveAgent(agentId, fallback.id)
    else moveToGeneral(dependencies, agentId)
    return true
  } catch (error) {
    log(`[deleteDivision] migrate agent failed: ${agentId}: ${errorMessage(error)}`)
    // Unforced, the first failure ends the whole deletion. Forced, the code goes on to the general
    // department below.
    if (!forced) throw new Error(`Failed to migrate agent "${agentId}" before division delete: ${errorMessage(error)}`)
  }
  try {
    moveToGeneral(dependencies, agentId)
    return true
  } catch (error) {
    log(`[deleteDivision] force-mode last-resort failed: ${agentId}: ${errorMessage(error)}`)
    return false
  }
}

/**
 * `assignAgent` takes the agent out of its other registry departments. All three ids in its config
 * are set together, so that they name the same place.
 */
function moveToGeneral({ departmentRegistry, agentManager }: Dependencies, agentId: string) {
  departmentRegistry.assignAgent(GENERAL_ID, agentId, 'worker')
  const agent = agentManager().agents.get(agentId)
  if (!agent) return
  Object.assign(agent.config, { sectionId: GENERAL_ID, divisionId: GENERAL_ID, departmentId: GENERAL_ID })
  agent.save()
}

/**
 * The chart's files are written before sections and registry are touched, so a failed write leaves
 * those two as they were.
 */
function removeRecords(
  { placement, orgFiles, sections, departmentRegistry }: Dependencies,
  divisionId: string,
  departmentIds: string[],
  fallback: DepartmentRecord | undefined,
) {
  const { divisions, departments } = placement.requireChart() // with those who were moved
  const doomed = new Set([divisionId, ...departmentIds])
  const sectionsBefore = sections.getSections()
  try {
    orgFiles.write(
      'departments.json',
      departments.filter(({ id }) => !doomed.has(id)),
    )
    orgFiles.write(
      'divisions.json',
      divisions.filter(({ id }) => id !== divisionId),
    )
  } catch (error) {
    // The shortened list may already be stored when the second write fails, so the full list is
    // put back before the error goes on.
    orgFiles.write('departments.json', departments)
    throw new Error(`deleteDivision failed: ${errorMessage(error)}`)
  }
  // Those listed in the removed sections. Only the ones who are listed nowhere after the removal
  // are given a new place below; somebody already moved keeps the listing they have.
  const leftBehind = sectionsBefore.filter(({ id }) => doomed.has(id)).flatMap(({ agentIds }) => agentIds)
  sections.removeSections(doomed)
  const general = sections.ensureGeneralSection() // which may have stood for the division
  const refuge = (fallback && sections.getSection(fallback.id)) ?? general
  for (const agentId of leftBehind) {
    if (!sections.findSectionListing(agentId)) sections.listAgentIn(agentId, [refuge.id])
  }
  sections.saveSections()

  // The registry refuses to delete a department that has agents, so they go to the general one
  // first. `getDepartment` returns a copy, so the loop isn't disturbed when `assignAgent` changes
  // the list.
  for (const id of doomed) {
    const registered = id === GENERAL_ID ? null : departmentRegistry.getDepartment(id)
    for (const agentId of registered?.agentIds ?? []) departmentRegistry.assignAgent(GENERAL_ID, agentId, 'worker')
    if (registered) departmentRegistry.deleteDepartment(id)
  }
}
