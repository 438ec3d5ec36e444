/** What the pages share of the organisation and its agents. */
export { AgentAvatar } from './agent-avatar.tsx'
export {
  type DepartmentView,
  type DivisionView,
  getAgentDepartment,
  getDepartmentDisplayName,
  isUnassignedDepartment,
  isValidDepartmentId,
} from './chart-view.ts'
export { ManagerMark } from './manager-mark.tsx'
export { RoleBadge } from './role-badge.tsx'
export { useTarvioAgents } from './use-tarvio-agents.ts'
