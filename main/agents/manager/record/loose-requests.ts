/** What models ask for when they want an agent made or changed. Whatever is of the wrong type counts as not said. */
import { isBoolean, isNumber, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentAdapterType } from '../../../providers/agent-models.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { AgentManager } from '../agent-manager.ts'
import { type AgentCreationPlan, type AgentCreationRequest, describeUnknownAdapter } from './plan-agent-creation.ts'
import { describeUnknownSchedule, scheduleToCron } from './schedule-to-cron.ts'
import type { AgentUpdatePatch } from './update-agent.ts'

type LooseRequest = Record<string, unknown>

export function readCreationRequest(request: LooseRequest, parentAgentId: string | undefined): AgentCreationRequest {
  const text = (name: string) => (isText(request[name]) ? request[name] : '')
  const { tools, budgetPerDay, isManager } = request
  return {
    name: text('name'),
    role: text('role'),
    goal: text('goal'),
    schedule: text('schedule'),
    ...(text('agentRole') && { agentRole: text('agentRole') }),
    ...(text('adapterType') && { adapterType: text('adapterType') as AgentAdapterType }),
    ...(Array.isArray(tools) && { tools: tools.map(String) }),
    ...(isNumber(budgetPerDay) && { budgetPerDay }),
    ...(isBoolean(isManager) && { isManager }),
    ...(text('department').trim() && { departmentId: text('department').trim() }),
    ...(parentAgentId && { parentAgentId }),
  }
}

type Maker = {
  spawnedByName: string | undefined
  generation?: number | undefined
  promptToFollow?: string | undefined
  orgId: string | null
  workspace?: Record<string, unknown> | undefined
  /** Before it begins. */
  prepare?: (agentId: string) => void
  onFirstRunFailed: (agent: AgentConfig, error: unknown) => void
  /** It has nothing to do before that is made. */
  waitsForTeam?: boolean
}

/** Makes the agent, and lets it begin. What it does first is delivered, or nobody would ever see it. */
export async function createPlannedAgent(
  plan: AgentCreationPlan,
  { sectionId, divisionId }: { sectionId: string | undefined; divisionId?: string },
  { orgId, prepare, onFirstRunFailed, waitsForTeam, ...maker }: Maker,
  { records, executeAgent }: Pick<AgentManager, 'records' | 'executeAgent'>,
): Promise<AgentConfig> {
  const { departmentName: _, systemPromptPreview: __, budgetPerDayTokens, ...record } = plan
  const agent = await records.createAgent({
    ...record,
    ...maker,
    budgetPerDay: budgetPerDayTokens,
    spawnedBy: plan.parentAgentId ? 'agent' : 'user',
    orgId: orgId ?? undefined,
    sectionId,
    divisionId,
  })
  prepare?.(agent.id)
  if (waitsForTeam) return agent
  executeAgent(agent.id, plan.role, { metadata: { publishDelivery: true } }).catch((error) =>
    onFirstRunFailed(agent, error),
  )
  return agent
}

type Names = {
  /** By its id or its name. */
  findAgent: (reference: string) => string | undefined
  /** The id of the section with this name, which is made where it is missing. */
  ensureSection: (name: string) => string
}

/**
 * Throws a sentence for the model where something can't be meant. Some models send an empty text for all that they leave as it
 * is; only a schedule can be taken away like this.
 */
export function readUpdateRequest(request: LooseRequest, { findAgent, ensureSection }: Names): AgentUpdatePatch {
  const { schedule, isManager, parentAgentId, department } = request
  const text = (value: unknown) => (isText(value) || isNumber(value) ? String(value) : '')
  const texts = ['role', 'goal', 'model', 'adapterType', 'name', 'agentRole'].filter((name) =>
    text(request[name]).trim(),
  )
  const patch = Object.fromEntries(texts.map((name) => [name, text(request[name])])) as AgentUpdatePatch
  const unknownAdapter = patch.adapterType && describeUnknownAdapter(patch.adapterType)
  if (unknownAdapter) throw new Error(unknownAdapter)
  if (isText(schedule)) patch.schedule = readSchedule(schedule)
  if (isBoolean(isManager)) patch.isManager = isManager
  if (text(parentAgentId)) {
    const parent = findAgent(text(parentAgentId))
    if (!parent) throw new Error(`Parent agent "${text(parentAgentId)}" not found.`)
    patch.parentAgentId = parent
  }
  if (text(department).trim()) patch.sectionId = ensureSection(text(department).trim())
  return patch
}

/** A schedule that is never due would look like one that works. */
function readSchedule(schedule: string): string {
  if (!schedule.trim()) return ''
  const expression = scheduleToCron(schedule)
  if (expression === null) throw new Error(describeUnknownSchedule(schedule))
  return expression
}

/** Models make up names, and another one takes the place of a model that the agent's engine does not have. */
export function noteOtherModel(
  asked: string | undefined,
  agent: Pick<AgentConfig, 'model' | 'adapterType'> | undefined,
): string {
  const model = asked?.trim()
  if (!model || !agent || agent.model === model) return ''
  return ` It works with ${agent.model}: there is no "${model}" in ${agent.adapterType}.`
}

/** What the model has to know after a change that it wanted. A schedule alone starts no agent again that was stopped. */
export function noteOnUpdate(
  { model, schedule }: Pick<AgentUpdatePatch, 'model' | 'schedule'>,
  agentId: string,
  { agents, records }: Pick<AgentManager, 'agents' | 'records'>,
): string {
  const agent = agents.get(agentId)
  if (!agent) return ''
  const { config, isAtRest } = agent
  const { status, model: chosen, adapterType } = config
  const modelNote =
    model && records.lacksCli(config)
      ? ` It can't work with ${chosen} yet: the program of ${adapterType} is missing here, or nobody is signed in to it.`
      : noteOtherModel(model, config)
  return (
    modelNote +
    (schedule && isAtRest ? ` It is ${status}, and does nothing by its schedule until it is run again.` : '')
  )
}
