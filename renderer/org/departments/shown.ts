/** What of the organisation the board shows. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { type DepartmentView, isUnassignedDepartment } from '../chart-view.ts'

/** Who has stopped or failed stays a member of its department, but gets no card. */
export function currentAgents(agents: AgentStatusRow[]): AgentStatusRow[] {
  return agents.filter(({ status }) => status !== 'stopped' && status !== 'failed')
}

/** The department of those who have none is shown when somebody is in it, or when it is the only one. */
export function visibleDepartments(
  departments: DepartmentView[],
  divisionId: string | null,
  agents: AgentStatusRow[],
): DepartmentView[] {
  const current = new Set(agents.map(({ id }) => id))
  const selected = divisionId ? departments.filter((department) => department.divisionId === divisionId) : departments
  const isShown = (department: DepartmentView) =>
    !isUnassignedDepartment(department) || department.agentIds.some((id) => current.has(id))
  return selected.length === 1 ? selected : selected.filter(isShown)
}
