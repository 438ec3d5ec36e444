/** Gives and empties the seats of the chart, and arranges the workers under them. */
import type { DepartmentRecord } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AgentPlacement } from './agent-placement.ts'
import { assignSeat, findSeatHolder, mapHoldersToPlaces, type Seat } from './chart/seats.ts'
import type { ChartServices } from './chart-services.ts'

type Dependencies = ChartServices & { placement: AgentPlacement }
/**
 * The counts are those of `assignSeat`; both are 0 when the seat already had this holder.
 */
export type SeatAnswer = { success: true; clearedSeats: number; agentsRemovedFromWorkerLists: number }

export class ManagerSeats {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /**
   * Null empties the seat. The scope is checked again here because its type no longer exists at
   * run time.
   */
  assignManager(scope: 'org' | 'division' | 'department', scopeId: string, agentId: string | null): SeatAnswer {
    if (!['org', 'division', 'department'].includes(scope)) throw new Error(`Unknown seat scope "${scope}"`)
    return this.#assign({ scope, scopeId }, agentId)
  }

  /**
   * The lead's id doesn't say whose lead is meant, so the organisation goes into the seat as well.
   */
  assignManagerForLead(orgId: string, leadId: 'strategy' | 'delivery', agentId: string | null): SeatAnswer {
    if (leadId !== 'strategy' && leadId !== 'delivery') {
      throw new Error("assignManagerForLead: leadId must be 'strategy' or 'delivery'")
    }
    return this.#assign({ scope: 'lead', scopeId: leadId, orgId }, agentId)
  }

  /** Unless another seat is left to it, the agent has a place among the workers again, and its schedule runs. */
  resumeAfterSeat(agentId: string): void {
    const { placement, agentManager } = this.#dependencies
    const agent = agentManager().agents.get(agentId)
    // Looks for other seats in the chart as it stands, so call this only after the seat has been
    // emptied or removed there.
    if (!agent || placement.isAgentInAnyManagerSeat(agentId)) return
    this.setAgentCronPaused(agentId, false)
    placement.settleAgent(agent)
  }

  setAgentCronPaused(agentId: string, paused: boolean): void {
    const { agentManager, log } = this.#dependencies
    const agent = agentManager().agents.get(agentId)
    // A config without `cronPaused` counts as not paused. An agent already in the wanted state
    // isn't saved again.
    if (!agent || (agent.config.cronPaused ?? false) === paused) return
    // Set before saving, so it holds in memory even if the save fails; the failure is only logged.
    agent.config.cronPaused = paused
    try {
      agent.save()
    } catch (error) {
      log(`[hierarchy] failed to persist cronPaused=${paused} for ${agentId}: ${errorMessage(error)}`)
    }
  }

  reorderDeptWorkers(departmentId: string, agentIds: string[]): { success: true } {
    if (!Array.isArray(agentIds)) throw new Error('applyReorderDeptWorkers: agentIds must be an array')
    return this.#changeDepartment(departmentId, (department) => {
      const workers = department.agentIds ?? []
      // Equal length, no duplicates and no stranger together mean the same people in another
      // order. With workers a, b, c the list a, a, b passes the first check and fails the second;
      // a, b, d fails only the third.
      if (agentIds.length !== workers.length) {
        const counts = `got ${agentIds.length} ids, dept has ${workers.length}`
        throw new Error(`applyReorderDeptWorkers: set mismatch — ${counts}`)
      }
      if (new Set(agentIds).size < agentIds.length) {
        throw new Error('applyReorderDeptWorkers: incoming list contains duplicates')
      }
      const stranger = agentIds.find((agentId) => !workers.includes(agentId))
      if (stranger !== undefined) {
        throw new Error(`applyReorderDeptWorkers: agent ${stranger} is not currently in dept ${departmentId}`)
      }
      department.agentIds = [...agentIds]
    })
  }

  setDeptWorkerLayout(departmentId: string, layout: 'stack' | 'peers'): { success: true } {
    if (layout !== 'stack' && layout !== 'peers') {
      throw new Error("applySetDeptWorkerLayout: layout must be 'stack' or 'peers'")
    }
    return this.#changeDepartment(departmentId, (department) => {
      department.workerLayout = layout
    })
  }

  /**
   * Works out the new chart, writes it, and only then adjusts the agents. The new holder is dealt
   * with before the previous one, who is looked up in the chart before the change.
   */
  #assign(seat: Seat, agentId: string | null): SeatAnswer {
    const { placement, orgFiles, sections, agentManager } = this.#dependencies
    const before = placement.requireChart()
    const previous = findSeatHolder(before, seat)
    // The holder stays the same, so nothing is written or broadcast.
    if (previous === agentId) return { success: true, clearedSeats: 0, agentsRemovedFromWorkerLists: 0 }

    const { chart, clearedSeats, agentsRemovedFromWorkerLists } = assignSeat(before, seat, agentId)
    // All three files are written, because giving a seat can also clear other seats and take the
    // agent off worker lists.
    orgFiles.write('orgs.json', chart.orgs)
    orgFiles.write('divisions.json', chart.divisions)
    orgFiles.write('departments.json', chart.departments)
    if (agentId !== null) {
      // A holder sits in the chart and not among the workers, so it is listed in no section any
      // more.
      if (sections.findSectionListing(agentId)) {
        sections.listAgentIn(agentId, [])
        sections.saveSections()
      }
      const agent = agentManager().agents.get(agentId)
      const place = mapHoldersToPlaces(chart).get(agentId)
      if (agent && place) placement.followSeat(agent, place)
      const schedule = agent?.config.schedule
      // Somebody in a seat runs on a schedule only if there is one: a missing or blank schedule
      // pauses it, any other lets it go on.
      this.setAgentCronPaused(agentId, !schedule?.trim())
    }
    // Needs the files written above: whoever still has another seat there stays as they are,
    // others go back among the workers.
    if (previous) this.resumeAfterSeat(previous)
    agentManager().broadcastStatus()
    return { success: true, clearedSeats, agentsRemovedFromWorkerLists }
  }

  /**
   * `change` works on the record inside the list, and then the whole list is written. Checks
   * belong inside `change`: if it throws, there is neither a write nor a broadcast.
   */
  #changeDepartment(departmentId: string, change: (department: DepartmentRecord) => void): { success: true } {
    const { orgFiles, agentManager } = this.#dependencies
    const departments = orgFiles.requireDepartments()
    const department = departments.find(({ id }) => id === departmentId)
    if (!department) throw new Error(`Department "${departmentId}" not found`)
    change(department)
    orgFiles.write('departments.json', departments)
    agentManager().broadcastStatus()
    return { success: true }
  }
}
