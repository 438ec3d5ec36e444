/** The agents that report to another in the organisation chart: it wakes whenever one of them has finished. */
import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import { resolveOrgRole } from '../../../../window-bridge/org-positions.ts'
import type { OrgRecord } from '../../../../window-bridge/organisation.ts'
import type { DepartmentView, DivisionView } from '../../../org/chart-view.ts'
import { prettifyModelLabel } from '../../../state/model-labels.ts'

/**
 * The role and the model label are undefined when the report has no row among the agents.
 */
export type HierarchyReport = {
  agentId: string
  agentName: string
  agentRole?: string | undefined
  modelLabel?: string | undefined
}
export type HierarchyReportSource = 'department' | 'division' | 'org'

type Chart = {
  orgs: OrgRecord[]
  divisions: DivisionView[]
  departments: DepartmentView[]
  agents: AgentStatusRow[]
}

/**
 * The agent's own role decides how its reports are captioned. A plain agent is given "department"
 * too, so that the lookup yields a source for it as well.
 */
const SOURCES = { manager: 'department', chief: 'division', executive: 'org', agent: 'department' } as const

export function deriveHierarchyReportsForAgent(
  agentId: string,
  { orgs, divisions, departments, agents }: Chart,
): { reports: HierarchyReport[]; source: HierarchyReportSource } {
  // A record may lack its owner or its organisation; the defaults put null and '' in place of
  // undefined.
  const { role, reports } = resolveOrgRole(agentId, {
    orgs: orgs.map(({ id, ownerAgentId = null }) => ({ id, ownerAgentId })),
    divisions: divisions.map(({ id, name, orgId = '', managerId }) => ({ id, name, orgId, managerId })),
    departments,
    agents,
  })
  const told = reports.map(({ agentId, name }): HierarchyReport => {
    // A report whose row is not found stays in the list under the name from the chart, without
    // role or model.
    const agent = agents.find(({ id }) => id === agentId)
    return {
      agentId,
      agentName: name,
      agentRole: agent?.role,
      modelLabel: agent?.model ? prettifyModelLabel(agent.model) : undefined,
    }
  })
  return { reports: told, source: SOURCES[role] }
}

/** The chart of the agent's own organisation. */
export function chartAround({ orgId }: AgentStatusRow, { orgs, divisions, departments, agents }: Chart): Chart {
  // With an `orgId` of "o", what belongs to "o" remains. An agent without one gets all
  // organisations and divisions, but of the agents just those whose `orgId` equals its own.
  // Departments are passed on whole in both cases.
  return {
    orgs: orgId ? orgs.filter(({ id }) => id === orgId) : orgs,
    divisions: orgId ? divisions.filter((division) => division.orgId === orgId) : divisions,
    departments,
    agents: agents.filter((other) => other.orgId === orgId),
  }
}
