/**
 * The main chat makes an agent in two steps: it describes the agent to the user, and makes it only when the user has agreed.
 * Until then the plan is kept here, for a few minutes or, when it was asked for on the phone, for a day.
 */
import { randomUUID } from 'node:crypto'
import { createPlannedAgent } from '../../../agents/manager/record/loose-requests.ts'
import type { AgentCreationPlan } from '../../../agents/manager/record/plan-agent-creation.ts'
import { noteMissingUpstreams } from '../../../agents/manager/record/update-agent.ts'
import type { ToolOutput } from '../../builtin-tool.ts'
import { AgentLookup } from './agent-lookup.ts'
import type { AgentToolServices } from './agent-tool-kit.ts'

export const PENDING_SPAWN_TTL_MS = 300_000
/** On the phone, a question is often answered hours later. */
export const PENDING_SPAWN_OUTSIDE_TTL_MS = 86_400_000

export type PendingSpawn = {
  /** Whom it reports to may still be planned, and stands there by name. */
  plan: AgentCreationPlan
  /** The signal of the turn in which it was made. */
  plannedIn: AbortSignal
  wakeOnAgents?: string[] | undefined
  workingDirectory?: string | undefined
}

type Dependencies = Pick<AgentToolServices, 'agentManager' | 'orgBoard' | 'getActiveOrgId'> & {
  now: () => number
  log: (message: string) => void
  logError: (label: string, error: unknown) => void
}

const NOT_AGREED =
  'The user has not seen this plan yet. End your answer with its summary, and confirm it once they have said yes.'

const failed = (error: string) => ({ ok: false, error })

export class SpawnPlans {
  readonly #dependencies: Dependencies
  /** The user may look at another organisation before they agree. */
  readonly #pending = new Map<string, PendingSpawn & { orgId: string | null; expiresAt: number }>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers the id by which the plan is confirmed. */
  add(spawn: PendingSpawn, ttlMs = PENDING_SPAWN_TTL_MS): string {
    const { getActiveOrgId, now } = this.#dependencies
    const planId = randomUUID()
    this.#pending.set(planId, { ...spawn, orgId: getActiveOrgId(), expiresAt: now() + ttlMs })
    this.#prune()
    return planId
  }

  /** Whether an agent of that name will be made once the user agrees. */
  isPlanned(name: string): boolean {
    this.#prune()
    return this.#pending.values().some(({ plan }) => isSameName(plan.name, name))
  }

  /** They belong to the account in which they were made. */
  forgetAll(): void {
    this.#pending.clear()
  }

  /** The plan is gone before anything waits, so that it makes one agent however often it is confirmed. */
  async executeConfirmedSpawn(planId: string, confirmedIn: AbortSignal): Promise<ToolOutput> {
    this.#prune()
    const spawn = this.#pending.get(planId)
    if (!spawn) {
      return failed(
        'No pending plan found for that planId (or it already expired). Call spawn_agent with confirmed:false first to generate a new plan.',
      )
    }
    if (spawn.plannedIn === confirmedIn) return failed(NOT_AGREED)
    const { parentAgentId } = spawn.plan
    const { agentManager } = this.#dependencies
    const lookup = new AgentLookup({ agentManager, getActiveOrgId: () => spawn.orgId })
    const parent = parentAgentId ? lookup.findByIdOrName(parentAgentId) : undefined
    if (parentAgentId && !parent) {
      return failed(`"${parentAgentId}", to whom it reports, is not there yet. Confirm that agent's plan first.`)
    }
    this.#pending.delete(planId)
    try {
      return await this.#commit({ ...spawn, plan: { ...spawn.plan, ...(parent && { parentAgentId: parent.id }) } })
    } catch (error) {
      this.#dependencies.logError('TarvioEngine spawn_agent confirm', error)
      throw error
    }
  }

  async #commit({ plan, wakeOnAgents, workingDirectory, orgId }: PendingSpawn & { orgId: string | null }) {
    const { agentManager, orgBoard, log, logError } = this.#dependencies
    const [hint, wanted] = [JSON.stringify(orgId), JSON.stringify(plan.departmentName)]
    log(`spawn_agent.commit: activeOrgIdHint=${hint} departmentName=${wanted}`)
    const place = orgBoard.findPlaceForNewAgent(plan.departmentName, orgId)
    // Alone, it would hire others for the work of those who are about to come.
    const waitsForTeam = this.#pending.values().some((other) => isSameName(other.plan.parentAgentId, plan.name))
    const maker = {
      orgId,
      waitsForTeam,
      spawnedByName: 'Tarvio',
      prepare: (agentId: string) =>
        agentManager.records.applyPostCreateExtras(agentId, { wakeOnAgents, workingDirectory }),
      onFirstRunFailed: (_: object, error: unknown) => logError('spawn_agent first run', error),
    }
    const agent = await createPlannedAgent(plan, place, maker, agentManager)
    const { id, name, adapterType, model, schedule, goal, permissions } = agent
    const begun = waitsForTeam
      ? '. It begins when its team or the user turns to it.'
      : ' and started its first run. Open the Agents dashboard to watch it work.'
    return {
      ...{ ok: true, success: true, agentId: id, name, adapterType, model },
      schedule: schedule ?? 'one-time',
      ...(goal && { goal }),
      department: place.departmentName,
      permissions,
      message: `Created agent "${name}" in ${place.departmentName}${begun}${noteMissingUpstreams(wakeOnAgents, agent, agentManager.agents)}`,
    }
  }

  #prune() {
    const now = this.#dependencies.now()
    for (const [planId, { expiresAt }] of this.#pending) if (expiresAt < now) this.#pending.delete(planId)
  }
}

function isSameName(name: string | undefined, other: string): boolean {
  return name?.toLowerCase() === other.trim().toLowerCase()
}

const PERMISSIONS = {
  canSpawnAgents: 'spawn sub-agents',
  canDeleteAgents: 'delete agents',
  canAccessBrowser: 'browser access',
  canAccessFilesystem: 'filesystem access',
  approvalRequired: 'approval required for dangerous actions',
}

/** What the user reads before they agree. */
export function buildSpawnSummary(plan: AgentCreationPlan, parentName?: string): string {
  const { name, goal, departmentName, tools, schedule = 'on demand', budgetPerDayTokens, isManager, agentRole } = plan
  const kind = isManager ? 'Manager' : agentRole === 'ceo' ? 'CEO' : 'Worker'
  const permissions = Object.entries(PERMISSIONS)
    .filter(([permission]) => plan.permissions[permission as keyof typeof PERMISSIONS])
    .map(([, text]) => text)
  return [
    `I'll create a ${kind} agent in ${departmentName}:`,
    `- Name: ${name}`,
    `- Goal: ${goal}`,
    `- Tools: ${tools.join(', ')}`,
    `- Schedule: ${schedule}`,
    `- Daily budget: ${budgetPerDayTokens.toLocaleString()} tokens`,
    ...(permissions.length > 0 ? [`- Permissions: ${permissions.join(', ')}`] : []),
    ...(parentName ? [`- Reports to: ${parentName}`] : []),
    '',
    'Create this agent?',
  ].join('\n')
}
