/**
 * The organisations, and the chart of the one that the user looks at. The main process keeps it; what is changed here is shown
 * once it is stored there, but for the order of workers, which follows the pointer.
 */
import { create } from 'zustand'
import { withoutWaiting } from '../../window-bridge/bridge-transport.ts'
import type { DivisionLead, OrgRecord, SectionRecord } from '../../window-bridge/organisation.ts'
import type { OrganisationBridge } from '../../window-bridge/organisation-bridge.ts'
import { errorMessage, settle } from '../../window-bridge/result.ts'
import { keepUnchanged } from '../state/keep-unchanged.ts'
import type { ChartStorage } from './chart-storage.ts'
import { buildChart, type Chart, type DepartmentView, mergeSections } from './chart-view.ts'

export type ChartFailure = { success: false; error: string }
/**
 * Callers must test success before they read the value or the error. Most actions resolve to this
 * and do not reject when the main process refuses.
 */
export type ChartOutcome<Value extends object = object> = ({ success: true } & Value) | ChartFailure

export type DepartmentState = Chart & {
  orgs: OrgRecord[]
  activeOrgId: string | null
  /** To which the departments board adds. */
  selectedDivisionId: string | null
  /**
   * True from the start, until a chart has been stored in the state or an attempt to read it has
   * ended.
   */
  loading: boolean
}

export type DepartmentActions = {
  // Reloads and selection
  refresh(): Promise<void>
  refreshDivisions(): Promise<void>
  refreshOrgs(): Promise<void>
  setActiveOrgId(orgId: string): Promise<void>
  setSelectedDivisionId(divisionId: string | null): void
  syncSections(sections: unknown): void

  // Edits
  createOrg(name: string, templateId?: string): Promise<ChartOutcome<{ org: OrgRecord }>>
  renameOrg(orgId: string, name: string): Promise<ChartOutcome>
  deleteOrg(orgId: string): Promise<ChartOutcome<{ deletedAgentIds: string[] }>>
  createDivision(
    name: string,
    options?: { leadId?: DivisionLead | null },
  ): Promise<ChartOutcome<{ division: { id: string; name: string } }>>
  renameDivision(divisionId: string, name: string): Promise<ChartOutcome>
  deleteDivision(divisionId: string, options?: { force?: boolean }): Promise<ChartOutcome>
  /** Rejects with a sentence for the user. null when the new department can't be shown. */
  addDepartment(name: string, divisionId: string | null): Promise<DepartmentView | null>
  /**
   * Tells only whether it worked; the sentence that explains a failure is not passed on. The same
   * goes for assignAgent and unassignAgent.
   */
  removeDepartment(departmentId: string): Promise<boolean>
  updateDepartment(departmentId: string, changes: { name: string }): Promise<ChartOutcome>
  assignAgent(departmentId: string, agentId: string): Promise<boolean>
  unassignAgent(departmentId: string, agentId: string): Promise<boolean>
  moveDepartmentToDivision(departmentId: string, divisionId: string): Promise<ChartOutcome>
  /** `orgId` names the organisation of a lead's seat. Nobody holds a seat that is given null. */
  assignManager(
    scope: 'org' | 'lead' | 'division' | 'department',
    scopeId: string,
    agentId: string | null,
    orgId?: string,
  ): Promise<ChartOutcome<{ clearedSeats: number; agentsRemovedFromWorkerLists: number }>>
  reorderDeptWorkers(departmentId: string, agentIds: string[]): Promise<ChartOutcome>
  setDeptWorkerLayout(departmentId: string, layout: 'stack' | 'peers'): Promise<ChartOutcome>

  // Shown at once, before the main process is asked
  moveAgentLocally(agentId: string, fromDepartmentId: string, toDepartmentId: string): void
  moveDepartmentLocally(departmentId: string, divisionId: string): void
  restoreAll(chart: Partial<Chart>): void
}

type Dependencies = { bridge: OrganisationBridge; storage: ChartStorage }
type Answer<Value extends object> = { success: true } & Value

export type DepartmentStore = ReturnType<typeof createDepartmentStore>

export function createDepartmentStore({ bridge, storage }: Dependencies) {
  /** Answers may overtake each other. */
  let asked = 0
  // The number of the latest request whose answer was used. If requests 1 and 2 go out and 2
  // answers first, this becomes 2, and the answer to 1 is then passed over because 1 < 2. Both
  // counters stay outside the state, so that counting does not notify subscribers.
  let shown = 0

  /** None when they can't be had. */
  async function listOrgs(): Promise<OrgRecord[]> {
    const answer = await settle(bridge.getOrgs())
    return answer.ok && Array.isArray(answer.value) ? answer.value : []
  }

  return create<DepartmentState & DepartmentActions>((set, get) => {
    /** What is shown, where that is newer than the answer. null when it can't be had. */
    async function loadChart(): Promise<Chart | null> {
      // Remembered before the wait, because the user may switch organisations while the four
      // answers are on their way.
      const orgId = get().activeOrgId
      const number = ++asked
      const [orgs, sections, divisions, departments] = await Promise.all([
        listOrgs(), // who works in a department may have left the seat of the organisation for it
        settle(bridge.getSections()),
        settle(bridge.getDivisions()),
        settle(bridge.departmentList()),
      ])
      // The answers are filtered for an organisation that is no longer active. null keeps the
      // callers from adjusting the selection to them.
      if (orgId !== get().activeOrgId) return null
      // The newer chart is handed back instead of null, so that a caller waiting for its own
      // change can go on with it.
      if (number < shown) return get()
      if (!sections.ok || !Array.isArray(sections.value) || !divisions.ok) return null
      // Set only once the answer is usable. A failed request therefore does not shut out an older
      // one that is still under way.
      shown = number
      const stored = {
        sections: sections.value,
        divisions: divisions.value,
        departments: departments.ok ? departments.value : [],
      }
      // The scenes are read after the wait and written back with no further wait between, so two
      // loads can't overwrite each other's choice of scenes.
      const { chart, worlds } = buildChart(stored, orgId, storage.readWorlds())
      storage.writeWorlds(worlds)
      set({
        // Without the active one, `refreshOrgs` has to choose another.
        ...(orgs.some(({ id }) => id === orgId) && { orgs: keepUnchanged(get().orgs, orgs) }),
        divisions: keepUnchanged(get().divisions, chart.divisions),
        departments: keepUnchanged(get().departments, chart.departments),
        loading: false,
      })
      return get()
    }

    function selectDivision(selectedDivisionId: string | null) {
      // Without a change there is neither a write to the storage nor a notice to subscribers.
      if (selectedDivisionId === get().selectedDivisionId) return
      storage.writeSelectedDivisionId(selectedDivisionId)
      set({ selectedDivisionId })
    }

    // A selection that still exists stays. Otherwise the first division by position is taken, or
    // null when there is none.
    function keepSelection({ divisions }: Chart) {
      const { selectedDivisionId } = get()
      const isThere = divisions.some(({ id }) => id === selectedDivisionId)
      selectDivision(isThere ? selectedDivisionId : (divisions[0]?.id ?? null))
    }

    // Makes an organisation the active one without loading its chart, which is left to the caller.
    // The storage and the main process are told even if nothing changes here: at the start the id
    // comes from the storage, and refreshOrgs passes it on through this call.
    function activate(activeOrgId: string | null) {
      storage.writeActiveOrgId(activeOrgId)
      // First, so that whoever follows the organisation here asks for what belongs to it.
      withoutWaiting(bridge.setBrainActiveOrg(activeOrgId))
      // The chart that is shown already belongs to this organisation, so it must not be emptied.
      if (activeOrgId === get().activeOrgId) return
      set({ activeOrgId, divisions: [], departments: [] }) // or for a moment one could change those of the other
    }

    // Loading is set before activate empties the lists, or the page would briefly show an
    // organisation without divisions. refresh comes last because it reads the active id from the
    // state.
    async function switchTo(orgId: string | null) {
      selectDivision(null)
      set({ loading: true })
      activate(orgId)
      await get().refresh()
    }

    /** Refused, failed or never understood: always a sentence for the user. */
    async function ask<Value extends object>(
      call: () => Promise<Answer<Value> | ChartFailure>,
      fallback: string,
    ): Promise<ChartOutcome<Value>> {
      try {
        const answer = await call()
        // An answer may be missing altogether or carry an empty error; the fallback stands in for
        // both.
        return answer?.success ? answer : { success: false, error: answer?.error || fallback }
      } catch (error) {
        return { success: false, error: `IPC error: ${errorMessage(error)}` }
      }
    }

    // Asks first and shows afterwards: the chart changes only when the main process has agreed.
    // The follow-up is awaited, so a caller that gets success finds the reload finished. An error
    // thrown in the follow-up is not turned into a failure here, but rejects.
    async function edit<Value extends object>(
      call: () => Promise<Answer<Value> | ChartFailure>,
      fallback: string,
      after: (answer: Answer<Value>) => Promise<unknown> = loadChart,
    ): Promise<ChartOutcome<Value>> {
      const answer = await ask(call, fallback)
      if (answer.success) await after(answer)
      return answer
    }

    // Replaces one department by a changed copy and keeps the other objects as they are, so
    // comparisons by identity still hold for them. An unknown id changes no department.
    function changeDepartment(departmentId: string, change: (department: DepartmentView) => Partial<DepartmentView>) {
      const departments = get().departments.map((department) =>
        department.id === departmentId ? { ...department, ...change(department) } : department,
      )
      set({ departments })
    }

    /** What is refused is put back, and then read anew: other changes may have come meanwhile. */
    async function changeAtOnce(
      departmentId: string,
      change: Partial<DepartmentView>,
      call: () => Promise<Answer<object> | ChartFailure>,
      fallback: string,
    ) {
      // Only this one department is remembered and put back, so that changes made to others during
      // the wait are not undone. It is undefined for an unknown id, and then there is nothing to
      // put back.
      const before = get().departments.find(({ id }) => id === departmentId)
      changeDepartment(departmentId, () => change)
      const answer = await ask(call, fallback)
      if (!answer.success) {
        if (before) changeDepartment(departmentId, () => before)
        // The old state is back before this reload, so it stays visible if the reload fails too.
        // After a success there is no reload, since the board already shows what was asked for.
        await loadChart()
      }
      return answer
    }

    return {
      orgs: [],
      activeOrgId: storage.readActiveOrgId(),
      divisions: [],
      departments: [],
      selectedDivisionId: storage.readSelectedDivisionId(),
      loading: true,

      async refresh() {
        const orgId = get().activeOrgId
        const chart = await loadChart()
        if (chart) keepSelection(chart)
        // Also needed when no chart could be had, or the page would go on loading for good. If the
        // organisation has changed meanwhile, the refresh that belongs to the switch ends the
        // loading.
        if (orgId === get().activeOrgId) set({ loading: false })
      },
      async refreshDivisions() {
        // Unlike refresh, this leaves the selected division alone, even if it is gone from the new
        // chart.
        await loadChart()
      },
      async refreshOrgs() {
        const orgs = await listOrgs()
        const { activeOrgId } = get()
        // The active organisation stays if it is still listed. Otherwise the first one takes its
        // place, or null when the list is empty.
        const next = orgs.some(({ id }) => id === activeOrgId) ? activeOrgId : (orgs[0]?.id ?? null)
        // Set before activate, so that subscribers who see the new active id find its organisation
        // in the list.
        set({ orgs: keepUnchanged(get().orgs, orgs) })
        activate(next)
        // Compared with the id from before activate. If it is the same, no chart is read here, and
        // whoever wants one must call refresh.
        if (next !== activeOrgId) await get().refresh()
      },
      async setActiveOrgId(orgId) {
        // An empty id and the one already active are ignored, so a second click does not empty the
        // chart.
        if (orgId && orgId !== get().activeOrgId) await switchTo(orgId)
      },
      setSelectedDivisionId: selectDivision,
      // Works from the sections alone. Without department records each department gets its own id
      // as divisionId and has no manager, until the next load brings both. Anything but an array
      // empties the list.
      syncSections(sections) {
        const merged = mergeSections(
          Array.isArray(sections) ? (sections as SectionRecord[]) : [],
          [],
          storage.readWorlds(),
        )
        storage.writeWorlds(merged.worlds)
        set({ departments: merged.departments, loading: false })
      },

      async createOrg(name, templateId) {
        // Blank names are refused here, without asking the main process; the other actions that
        // take a name do the same.
        if (!name.trim()) return { success: false, error: 'Org name required' }
        return edit(
          () => bridge.createOrg(name.trim(), templateId),
          'createOrg failed',
          async ({ org }) => {
            // The list is read first so that the new organisation is in it when it becomes active.
            // If this step has already chosen it, as happens when it is the only one, the next
            // call does nothing.
            await get().refreshOrgs()
            await get().setActiveOrgId(org.id)
          },
        )
      },
      async renameOrg(orgId, name) {
        if (!name.trim()) return { success: false, error: 'Org name required' }
        return edit(
          () => bridge.renameOrg(orgId, name.trim()),
          'renameOrg failed',
          () => get().refreshOrgs(),
        )
      },
      async deleteOrg(orgId) {
        // Must be read before the call: refreshOrgs moves on to another organisation once the
        // active one is gone.
        const wasActive = orgId === get().activeOrgId
        return edit(
          () => bridge.deleteOrg(orgId),
          'deleteOrg failed',
          async () => {
            await get().refreshOrgs()
            // The id is the one that refreshOrgs has just chosen. Switching to it also clears the
            // selected division, which belonged to the deleted organisation.
            if (wasActive) await switchTo(get().activeOrgId)
            else await get().refresh()
          },
        )
      },
      async createDivision(name, options) {
        if (!name.trim()) return { success: false, error: 'Division name required' }
        const orgId = get().activeOrgId ?? undefined
        return edit(
          () => bridge.createDivision(name.trim(), orgId, options),
          'createDivision returned no division',
          async ({ division }) => {
            // The new division is selected only after a chart could be had; otherwise the
            // selection stays on one that is shown.
            if (await loadChart()) selectDivision(division.id)
          },
        )
      },
      async renameDivision(divisionId, name) {
        if (!name.trim()) return { success: false, error: 'Division name required' }
        return edit(() => bridge.renameDivision(divisionId, name.trim()), 'renameDivision failed')
      },
      deleteDivision: (divisionId, options) =>
        edit(
          () => bridge.deleteDivision(divisionId, options),
          'deleteDivision failed',
          async () => {
            // The deleted division may have been the selected one, so the selection is checked
            // against the new chart.
            const chart = await loadChart()
            if (chart) keepSelection(chart)
          },
        ),
      async addDepartment(name, divisionId) {
        if (!name.trim()) throw new Error('Department name required')
        if (!divisionId) throw new Error('No division selected')
        // edit hands back only the answer, so the follow-up passes the chart out through this
        // variable. It stays null if the chart could not be loaded.
        let chart: Chart | null = null
        const answer = await edit(
          () => bridge.createDepartmentInDivision(name.trim(), divisionId),
          'createDepartmentInDivision returned no department',
          async () => {
            chart = await loadChart()
          },
        )
        if (!answer.success) throw new Error(answer.error)
        // The type is written out because TypeScript does not follow the assignment inside the
        // callback and takes the variable for null here.
        const { departments }: Chart = chart ?? { divisions: [], departments: [] }
        return departments.find(({ id }) => id === answer.department.id) ?? null
      },
      removeDepartment: async (departmentId) =>
        (await edit(() => bridge.deleteSection(departmentId), 'deleteSection failed')).success,
      updateDepartment: (departmentId, changes) =>
        edit(() => bridge.updateSection(departmentId, changes), 'updateSection failed'),
      assignAgent: async (departmentId, agentId) =>
        (await edit(() => bridge.moveAgentToSection(agentId, departmentId), 'moveAgentToSection failed')).success,
      // Leaving a department means moving to the one with the id general, so the department that
      // is left is not needed for the request.
      unassignAgent: async (_departmentId, agentId) =>
        (await edit(() => bridge.moveAgentToSection(agentId, 'general'), 'moveAgentToSection failed')).success,
      moveDepartmentToDivision: (departmentId, divisionId) =>
        edit(() => bridge.moveDepartmentToDivision(departmentId, divisionId), 'moveDepartmentToDivision failed'),
      assignManager: (scope, scopeId, agentId, orgId) =>
        edit(() => bridge.assignManager(scope, scopeId, agentId, orgId), 'assignManager failed'),
      // The board gets a copy of the list, so that a caller who goes on changing its own array
      // does not change the state.
      reorderDeptWorkers: (departmentId, agentIds) =>
        changeAtOnce(
          departmentId,
          { agentIds: [...agentIds] },
          () => bridge.reorderDeptWorkers(departmentId, agentIds),
          'reorderDeptWorkers failed',
        ),
      setDeptWorkerLayout: (departmentId, workerLayout) =>
        changeAtOnce(
          departmentId,
          { workerLayout },
          () => bridge.setDeptWorkerLayout(departmentId, workerLayout),
          'setDeptWorkerLayout failed',
        ),

      // Nothing is sent to the main process. The agent goes to the end of the new list and is not
      // entered twice. An unknown department of origin does no harm: the first step finds nothing,
      // and the second still adds the agent.
      moveAgentLocally(agentId, fromDepartmentId, toDepartmentId) {
        changeDepartment(fromDepartmentId, ({ agentIds }) => ({ agentIds: agentIds.filter((id) => id !== agentId) }))
        changeDepartment(toDepartmentId, ({ agentIds }) => ({
          agentIds: agentIds.includes(agentId) ? agentIds : [...agentIds, agentId],
        }))
      },
      moveDepartmentLocally: (departmentId, divisionId) => changeDepartment(departmentId, () => ({ divisionId })),
      // The state is merged, so parts that are missing from the chart stay as they are.
      restoreAll: (chart) => set(chart),
    }
  })
}
