/** Who sits where, asked of the chart as it stands. */
import type { AgentStatusRow } from '../../window-bridge/agents.ts'
import {
  type OrgGraphSnapshot,
  type OrgPosition,
  type OrgRole,
  resolveOrgRole,
  type SeatRef,
} from '../../window-bridge/org-positions.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import { isSameOrg } from '../agents/manager/messaging/team-directory.ts'
import type { AgentPlace, OrgChart } from '../agents/manager/organisation.ts'
import type { ChartServices } from './chart-services.ts'
import { buildPositionSection, buildSelfAwarenessPreamble } from './position-texts.ts'

type Unit = { id: string; name: string; managerId?: string | null | undefined; agentIds?: string[] }

export class OrgPositions implements OrgChart {
  readonly #services: Pick<ChartServices, 'orgFiles' | 'agentManager' | 'departmentRegistry' | 'log'>

  constructor(services: ChartServices) {
    this.#services = services
  }

  /** The seat of an agent that is gone counts as empty, or its department's work would wait for it for ever. */
  getOrgGraphSnapshot(): OrgGraphSnapshot {
    const { orgFiles, agentManager } = this.#services
    const agents = [...agentManager().agents].map(({ config: { id, name } }) => ({ id, name }))
    const loaded = new Set(agents.map(({ id }) => id))
    const held = (agentId: string | null | undefined) => (agentId && loaded.has(agentId) ? agentId : null)
    return {
      orgs: orgFiles.readOrgs().map(({ id, ownerAgentId }) => ({ id, ownerAgentId: held(ownerAgentId) })),
      divisions: orgFiles.readDivisions().map(({ id, name, orgId, managerId }) => ({
        id,
        name,
        orgId: orgId ?? DEFAULT_ORG_ID,
        managerId: held(managerId),
      })),
      departments: orgFiles.readOrgDepartments().map(({ id, name, divisionId, managerId, agentIds }) => ({
        id,
        name,
        divisionId,
        managerId: held(managerId),
        agentIds: agentIds ?? [],
      })),
      agents,
    }
  }

  resolveOrgRole(agentId: string): OrgRole {
    return resolveOrgRole(agentId, this.getOrgGraphSnapshot()).role
  }

  getCanonicalAwareness(agentId: string): AgentPlace | null {
    try {
      const position = resolveOrgRole(agentId, this.getOrgGraphSnapshot())
      return position.role === 'agent' && !position.departmentName ? null : this.#addAssigned(agentId, position)
    } catch (error) {
      this.#services.log(`[agent-hierarchy] failed to derive canonical awareness: ${errorMessage(error)}`)
      return null
    }
  }

  buildPositionSection(agentId: string): string {
    const name = this.#services.agentManager().agents.get(agentId)?.config.name ?? agentId
    const position = resolveOrgRole(agentId, this.getOrgGraphSnapshot())
    return buildPositionSection(this.#addAssigned(agentId, position), name)
  }

  /** Those whom it leads, or who leads it, by what their maker has said: a new team has no seats yet. */
  #addAssigned(agentId: string, position: OrgPosition): AgentPlace {
    const { agents } = this.#services.agentManager()
    const { submitsTo, peers, reports } = position
    const lookUp = this.lookUpReporting()
    const seatOf = ({ id, name }: AgentConfig): SeatRef => ({ agentId: id, role: 'agent', name })
    const own = agents.get(agentId)?.config
    const superior = own && agents.get(lookUp(own).superiorId ?? '')?.config
    const assigned = Array.from(agents, ({ config }) => config)
      .filter((other) => other.parentAgentId === agentId && lookUp(other).superiorId === agentId)
      .map(seatOf)
    const isAmong = (seats: SeatRef[]) => (seat: SeatRef) => seats.some((other) => other.agentId === seat.agentId)
    const reportsTo = submitsTo ?? (superior ? seatOf(superior) : null)
    const isPeer = (seat: SeatRef) => !isAmong(assigned)(seat) && seat.agentId !== reportsTo?.agentId
    return {
      ...position,
      reportsTo,
      peers: peers.filter(isPeer),
      reports: [...reports, ...assigned.filter((seat) => !isAmong(reports)(seat))],
    }
  }

  /**
   * Tells of each agent of a list whether it leads others and whom it reports to. Since it was made, the user may have given it
   * another seat; only where nobody sits above it, what its maker has said still counts.
   */
  lookUpReporting() {
    const chart = this.getOrgGraphSnapshot()
    return ({ id, isManager, parentAgentId }: Pick<AgentStatusRow, 'id' | 'isManager' | 'parentAgentId'>) => {
      const { role, submitsTo } = resolveOrgRole(id, chart)
      const superiorId = submitsTo?.agentId ?? (role === 'executive' ? undefined : parentAgentId)
      const place = role === 'executive' && { departmentName: 'Owner office' } // no section stands for it
      return { isManager: isManager === true || role !== 'agent', superiorId, ...place }
    }
  }

  /** Who the agent is, where it sits and whom it works with. */
  buildSelfAwarenessPreamble(config: AgentConfig): string {
    const { agentManager, departmentRegistry, orgFiles } = this.#services
    const { agents } = agentManager()
    // Who has a seat there keeps the department that it was promoted from, but works there no more.
    const aboveDepartments = [
      ...orgFiles.readOrgs().map(({ id, ownerAgentId }) => ({ id, name: 'Owner office', managerId: ownerAgentId })),
      ...orgFiles.readDivisions().map(({ id, name, managerId }) => ({ id, name, managerId })),
    ]
    const seats = new Map(aboveDepartments.map(({ id, managerId }) => [managerId, id]))
    const departments = new Map(
      [...aboveDepartments, ...orgFiles.readOrgDepartments(), ...departmentRegistry.listDepartments()].map(
        ({ id, name, managerId, agentIds = [] }: Unit) => [
          id,
          { name, managerId: managerId && agents.get(managerId) ? managerId : null, agentIds },
        ],
      ),
    )
    return buildSelfAwarenessPreamble(config, {
      position: this.getCanonicalAwareness(config.id),
      agents: Array.from(agents, (agent) => agent.config)
        // Only a CEO can reach others. They would pass for colleagues, whose names they may have.
        .filter((other) => config.agentRole === 'ceo' || isSameOrg(other, config))
        .map((other) => ({ ...other, departmentId: seats.get(other.id) ?? other.departmentId })),
      department: departments.get(config.departmentId) ?? null,
      findDepartment: (departmentId) => departments.get(departmentId) ?? null,
    })
  }
}
