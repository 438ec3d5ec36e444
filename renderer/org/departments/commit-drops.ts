/** What a drop changes: at once on the board, then in the main process. Each returns what the user is told, or null. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import {
  type Chart,
  GENERAL_DEPARTMENT_ID,
  getAgentDepartment,
  getDepartmentDisplayName,
  isValidDepartmentId,
} from '../chart-view.ts'
import type { DepartmentStore } from '../department-store.ts'

export async function dropAgent(
  store: DepartmentStore,
  agents: AgentStatusRow[],
  agentId: string,
  departmentId: string | null,
): Promise<string | null> {
  // The lists are taken before the board changes. Each change puts a new array into the store, so
  // this one still holds the old order when it is needed for taking back.
  const { activeOrgId, departments, moveAgentLocally, assignAgent } = store.getState()
  if (!departmentId || !isValidDepartmentId(departments, departmentId)) return 'Drop on a division to move this agent'
  // An agent in no list counts as coming from the general department, so dropping it there changes
  // nothing.
  const fromId = getAgentDepartment(departments, agentId)?.id ?? GENERAL_DEPARTMENT_ID
  if (fromId === departmentId) return null
  moveAgentLocally(agentId, fromId, departmentId)
  // A rejected call counts as a refusal, so the move is taken back in both cases.
  if (await assignAgent(departmentId, agentId).catch(() => false)) return null
  takeBack(store, activeOrgId, { departments })
  return `Couldn't move ${agents.find(({ id }) => id === agentId)?.name ?? 'agent'}`
}

export async function dropDepartment(
  store: DepartmentStore,
  departmentId: string,
  divisionId: string | null,
  refreshAgents: () => Promise<void>,
): Promise<string | null> {
  const { activeOrgId, departments, divisions, moveDepartmentLocally, moveDepartmentToDivision } = store.getState()
  if (!divisionId) return 'Drop a department on a division'
  if (!divisions.some(({ id }) => id === divisionId)) return 'Division not found'
  const department = departments.find(({ id }) => id === departmentId)
  // A department dropped on its own division, or one that has vanished during the drag, needs
  // neither a request nor a message.
  if (!department || department.divisionId === divisionId) return null
  moveDepartmentLocally(departmentId, divisionId)
  const answer = await moveDepartmentToDivision(departmentId, divisionId)
  if (answer.success) {
    // The board shows one division at a time, so it follows the department to where it went.
    store.getState().setSelectedDivisionId(divisionId)
    await refreshAgents()
    return null
  }
  // The divisions are restored together with the departments, so that both lists come from the
  // same moment.
  takeBack(store, activeOrgId, { departments, divisions })
  return answer.error || `Couldn't move ${getDepartmentDisplayName(department)}`
}

/** The user may have gone to another organisation, and others may have changed this one. */
function takeBack(store: DepartmentStore, orgId: string | null, before: Partial<Chart>) {
  const { activeOrgId, restoreAll, refreshDivisions } = store.getState()
  // Restoring the old lists after a switch would put the departments of one organisation under
  // another. The reload below runs either way and brings in what others have changed.
  if (activeOrgId === orgId) restoreAll(before)
  void refreshDivisions()
}
