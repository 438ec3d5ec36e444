/** The organisation chart as the board draws it: the owner's seat, a column for each division, and below it its departments. */
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import { STANDARD_AGENT_ORG_TEMPLATE } from '../../../window-bridge/org-template.ts'
import type { OrgRecord } from '../../../window-bridge/organisation.ts'
import type { DepartmentView, DivisionView } from '../chart-view.ts'

/** `scope` and `scopeId` name the seat when somebody is put into it. */
export type OrgBoardNode = {
  id: string
  variant: 'owner' | 'division' | 'dept'
  /** In capitals. */
  tag: string
  /** Absent while nobody holds the seat. */
  agent?: AgentStatusRow
  scope: 'org' | 'division' | 'department'
  scopeId: string
}

export type DeptRender = {
  node: OrgBoardNode
  workers: { id: string; agent: AgentStatusRow }[]
  workerLayout: 'stack' | 'peers'
  departmentId: string
  templateSlot?: string | undefined
  displayName: string
}

export type DivisionRender = {
  node: OrgBoardNode
  depts: DeptRender[]
  divisionId: string
  templateSlot?: string | undefined
  displayName: string
}

export type OrgBoardData = {
  /** Whether the organisation on screen is known. */
  ready: boolean
  owner: OrgBoardNode | null
  /** Those that the template names. */
  divisions: DivisionRender[]
  extraDivisions: DivisionRender[]
}

export type OrgBoardInput = {
  orgs: OrgRecord[]
  activeOrgId: string | null
  divisions: DivisionView[]
  departments: DepartmentView[]
  agents: AgentStatusRow[]
}

/** After all that the template names. */
const NO_SLOT = 999
const TEMPLATE = STANDARD_AGENT_ORG_TEMPLATE.divisions
export const NO_TEMPLATE_PLACE = TEMPLATE.length + 1

type Agents = ReadonlyMap<string, AgentStatusRow>

export function buildOrgBoardData({ orgs, activeOrgId, divisions, departments, agents }: OrgBoardInput): OrgBoardData {
  const org = orgs.find(({ id }) => id === activeOrgId)
  const known: Agents = new Map(agents.map((agent) => [agent.id, agent]))
  const departmentsOf = Map.groupBy(departments, ({ divisionId }) => divisionId)
  const renders = divisions
    .toSorted(
      (one, other) =>
        divisionTemplateOrder(one.templateSlot) - divisionTemplateOrder(other.templateSlot) ||
        (one.position ?? 0) - (other.position ?? 0),
    )
    .map((division) => buildDivisionRender(division, departmentsOf.get(division.id) ?? [], known))
  return {
    ready: org !== undefined,
    owner: org ? buildOwnerNode(org, known) : null,
    divisions: renders.filter(({ templateSlot }) => templateSlot),
    extraDivisions: renders.filter(({ templateSlot }) => !templateSlot),
  }
}

function buildOwnerNode({ id: scopeId, name, ownerAgentId }: OrgRecord, agents: Agents): OrgBoardNode {
  const tag = (name.trim() || 'Owner').toUpperCase()
  return { id: 'owner', variant: 'owner', tag, ...holder(ownerAgentId, agents), scope: 'org', scopeId }
}

function buildDivisionRender(division: DivisionView, departments: DepartmentView[], agents: Agents): DivisionRender {
  const { id, name, managerId, templateSlot } = division
  const seat = { variant: 'division', tag: name.toUpperCase(), scope: 'division', scopeId: id } as const
  return {
    node: { id: `div-${id}`, ...seat, ...holder(managerId, agents) },
    depts: departments
      .toSorted((one, other) => compareDepartments(one, other, templateSlot))
      .map((department) => buildDeptNode(department, agents)),
    divisionId: id,
    templateSlot,
    displayName: name,
  }
}

function buildDeptNode(department: DepartmentView, agents: Agents): DeptRender {
  const { id, name, managerId, agentIds, workerLayout, templateSlot } = department
  const seat = { variant: 'dept', tag: name.toUpperCase(), scope: 'department', scopeId: id } as const
  return {
    node: { id: `dept-${id}`, ...seat, ...holder(managerId, agents) },
    workers: agentIds.flatMap((agentId) => {
      const agent = agentId === managerId ? undefined : agents.get(agentId)
      return agent ? [{ id: agentId, agent }] : []
    }),
    workerLayout: workerLayout === 'peers' ? 'peers' : 'stack',
    departmentId: id,
    templateSlot,
    displayName: name,
  }
}

function holder(agentId: string | null | undefined, agents: Agents): { agent?: AgentStatusRow } {
  const agent = agentId ? agents.get(agentId) : undefined
  return agent ? { agent } : {}
}

// ---- the order

export function divisionTemplateOrder(slot: string | undefined): number {
  const index = TEMPLATE.findIndex((division) => division.slot === slot)
  return index < 0 ? NO_TEMPLATE_PLACE : index
}

/** A department's slot counts only in the division that it belongs to. */
export function deptTemplateOrder(divisionSlot: string | undefined, slot: string | undefined): number {
  const division = TEMPLATE.find((candidate) => candidate.slot === divisionSlot)
  const index = division?.departments.findIndex((department) => department.slot === slot) ?? -1
  return index < 0 ? NO_SLOT : index
}

export function compareDepartments(
  one: DepartmentView,
  other: DepartmentView,
  divisionSlot: string | undefined,
): number {
  const place = ({ position = Number.MAX_VALUE }: DepartmentView) => position
  return (
    deptTemplateOrder(divisionSlot, one.templateSlot) - deptTemplateOrder(divisionSlot, other.templateSlot) ||
    place(one) - place(other) ||
    (one.createdAt || 0) - (other.createdAt || 0) ||
    one.name.localeCompare(other.name)
  )
}
