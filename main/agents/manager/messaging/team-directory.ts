/** Whom an agent can reach: its place in the chart says so or, for one without a seat, the section in which it is listed. */
import { oneLine } from '../../../../window-bridge/one-line.ts'
import type { OrgRole, SeatRef } from '../../../../window-bridge/org-positions.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { TeamMember, TeamRoster } from '../../runtime/run/runtime-hooks.ts'
import type { LoadedAgents } from '../loaded-agents.ts'
import type { AgentPlace, AgentSections, OrgChart } from '../organisation.ts'
import { DEFAULT_ORG_ID } from '../record/agent-defaults.ts'

const MAX_TOLD_OF_COLLEAGUE = 300
const ROLE_LABELS: Record<OrgRole, string> = {
  executive: 'Executive',
  chief: 'Chief',
  manager: 'Manager',
  agent: 'Agent',
}

type Dependencies = {
  agents: LoadedAgents
  orgChart: OrgChart
  agentSections: AgentSections
  log: (message: string) => void
}

export class TeamDirectory {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getTeamRoster(agentId: string): TeamRoster {
    const config = this.#dependencies.agents.get(agentId)?.config
    if (!config) return { sectionName: '', teammates: [], managerName: null, directReports: [] }
    const position = this.getCanonicalAwareness(agentId)
    if (!position) return this.#getLegacyTeamRoster(config)
    const { role, reportsTo, peers, reports, departmentName, divisionName } = position
    const membersOf = (seats: SeatRef[]) => seats.flatMap((seat) => this.#teamMemberFromHierarchyPeer(seat) ?? [])
    return {
      sectionName: departmentName || divisionName || (role === 'executive' ? 'Owner office' : ''),
      teammates: membersOf(peers),
      managerName: reportsTo?.name ?? null,
      directReports: membersOf(reports),
    }
  }

  /** Those whom the agent may turn to, the one above it first. Who has made another one is among them, wherever the two sit. */
  listScopedAgentsFor(agentId: string): AgentConfig[] {
    const { agents } = this.#dependencies
    const config = agents.get(agentId)?.config
    if (!config) return []
    const colleagues = this.#listColleagueIds(config)
    const family = Array.from(agents, (agent) => agent.config).filter(
      ({ id, parentAgentId }) => parentAgentId === agentId || id === config.parentAgentId,
    )
    return this.#findAll([...colleagues, ...family.map(({ id }) => id)], agentId).filter((other) =>
      isSameOrg(other, config),
    )
  }

  /** Some models give the id in place of the name. */
  findScopedAgentByName(agentId: string, name: string): { id: string; name: string } | undefined {
    const wanted = name.trim().toLowerCase()
    const colleagues = this.listScopedAgentsFor(agentId)
    const found =
      colleagues.find((other) => other.name.toLowerCase() === wanted) ?? colleagues.find(({ id }) => id === name.trim())
    return wanted && found ? { id: found.id, name: found.name } : undefined
  }

  /** Who is above it. Where there is nobody, a worker turns to the first manager of its section. */
  findManagerOf(agentId: string): { id: string; name: string } | null {
    const config = this.#dependencies.agents.get(agentId)?.config
    const { reportsTo, role = 'agent' } = this.getCanonicalAwareness(agentId) ?? {}
    if (reportsTo) return { id: reportsTo.agentId, name: reportsTo.name }
    const manager =
      config && role === 'agent'
        ? this.#listSectionMates(config).find((mate) => mate.isManager && mate.parentAgentId !== agentId)
        : undefined
    return manager ? { id: manager.id, name: manager.name } : null
  }

  /** null for an agent without a seat in the chart. */
  getCanonicalAwareness(agentId: string): AgentPlace | null {
    const { orgChart, log } = this.#dependencies
    try {
      return orgChart.getCanonicalAwareness(agentId)
    } catch (error) {
      log(`[agent-hierarchy] failed to derive canonical awareness: ${errorMessage(error)}`)
      return null
    }
  }

  #listColleagueIds(config: AgentConfig): string[] {
    const position = this.getCanonicalAwareness(config.id)
    if (!position) return this.#listSectionMates(config).map(({ id }) => id)
    const { reportsTo, peers, reports } = position
    return [...(reportsTo ? [reportsTo] : []), ...peers, ...reports].map(({ agentId }) => agentId)
  }

  #listSectionMates({ id, orgId }: AgentConfig): AgentConfig[] {
    const { agentSections } = this.#dependencies
    const section = agentSections.getSectionForAgent(id)
    return this.#findAll(section?.agentIds ?? [], id).filter((other) => other.orgId === orgId)
  }

  #getLegacyTeamRoster({ id, orgId, parentAgentId }: AgentConfig): TeamRoster {
    const { agents, agentSections } = this.#dependencies
    const section = agentSections.findSectionListing(id)
    const mates = this.#findAll(section?.agentIds ?? [], id).filter((other) => other.orgId === orgId)
    const parent = parentAgentId ? agents.get(parentAgentId)?.config : mates.find(({ isManager }) => isManager)
    const reports = Array.from(agents, ({ config }) => config).filter(
      (other) => other.parentAgentId === id && other.orgId === orgId,
    )
    return {
      sectionName: section?.name ?? '',
      teammates: mates.map((mate) => teamMemberFromConfig(mate)),
      managerName: parent?.orgId === orgId ? parent.name : null,
      directReports: reports.map((report) => teamMemberFromConfig(report)),
    }
  }

  #teamMemberFromHierarchyPeer({ agentId, role }: SeatRef): TeamMember | null {
    const config = this.#dependencies.agents.get(agentId)?.config
    return config ? teamMemberFromConfig(config, ROLE_LABELS[role]) : null
  }

  #findAll(ids: string[], exceptId: string): AgentConfig[] {
    const others = new Set(ids.filter((id) => id !== exceptId))
    return [...others].flatMap((id) => this.#dependencies.agents.get(id)?.config ?? [])
  }
}

/** Records of earlier versions name no organisation. */
export function isSameOrg(one: AgentConfig, other: AgentConfig): boolean {
  return (one.orgId || DEFAULT_ORG_ID) === (other.orgId || DEFAULT_ORG_ID)
}

/**
 * In one line each: a stranger's agent must not write orders into the prompts of its colleagues. A role may be a whole prompt,
 * which each of them would pay for with each call, and is told once.
 */
export function teamMemberFromConfig(config: AgentConfig, fallbackRole = ''): TeamMember {
  const tell = (text: string) => {
    const line = oneLine(text).trim()
    return line.length > MAX_TOLD_OF_COLLEAGUE ? `${cutText(line, MAX_TOLD_OF_COLLEAGUE)}…` : line
  }
  const role = tell(config.role || fallbackRole)
  const description = tell(config.goal || config.description || '')
  const specialty = tell(config.specialty || '')
  return {
    name: config.name,
    role,
    ...(description && description !== role && { description }),
    ...(specialty && specialty !== role && { specialty }),
  }
}
