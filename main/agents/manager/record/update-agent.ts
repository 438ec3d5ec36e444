/** Changes an agent's record as the user, or an agent, asks for it. */
import { isDeepStrictEqual } from 'node:util'
import { oneLine } from '../../../../window-bridge/one-line.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentConfig, AgentTrigger } from '../../agent-config.ts'
import type { LoadedAgents } from '../loaded-agents.ts'
import { createCompletionTrigger, createCronTriggers } from './agent-defaults.ts'
import { CYCLE_ERROR, wouldCreateAgentCycle } from './reporting-cycle.ts'

const MAX_GOAL_LENGTH = 200
const PLAIN_FIELDS = ['goal', 'promptToFollow', 'model', 'adapterType', 'name', 'isManager', 'agentRole'] as const

export type AgentUpdatePatch = {
  [Field in
    | (typeof PLAIN_FIELDS)[number]
    | 'role'
    | 'schedule'
    | 'parentAgentId'
    | 'sectionId'
    | 'triggers'
    | 'frequencyMode']?: AgentConfig[Field] | undefined
} & { workingDirectory?: string | undefined; budgetPerDay?: number | undefined }

/** As the tools write it. */
export type AgentToolPatch = AgentUpdatePatch & { wakeOnAgents?: string[] | undefined }

/** Answers what was changed, in a fixed order. Nothing is changed when the agent would then report to itself. */
export function applyAgentPatch(
  config: AgentConfig,
  patch: AgentUpdatePatch,
  { agents, now }: { agents: LoadedAgents; now: number },
): string[] {
  const { parentAgentId: parent } = patch
  if (parent && parent !== config.parentAgentId && wouldCreateAgentCycle(config.id, parent, agents)) {
    throw new Error(CYCLE_ERROR)
  }
  const before = { ...config }
  const changed: string[] = []
  const set = <Field extends keyof AgentConfig>(field: Field, value: AgentConfig[Field] | undefined, name = field) => {
    if (value === undefined || value === config[field]) return
    config[field] = value
    changed.push(name)
  }
  set('role', patch.role)
  set('goal', patch.goal)
  set('promptToFollow', patch.promptToFollow)
  const newPrompt = changed.includes('promptToFollow') && patch.role === undefined && patch.promptToFollow?.trim()
  if (newPrompt) set('role', newPrompt)
  if (changed.includes('role') && patch.goal === undefined && isGoalReplaced(before, config)) {
    // With the whole of it as the goal, a long prompt of the user's own would pass for filled, and go with the next role.
    set('goal', newPrompt ? cutText(newPrompt, MAX_GOAL_LENGTH) : config.role)
  }
  set('model', patch.model)
  set('adapterType', patch.adapterType)
  if (patch.schedule !== undefined && changeSchedule(config, patch.schedule, now)) changed.push('schedule')
  set('name', patch.name && oneLine(patch.name)) // it stands in the prompts of others
  if (parent !== undefined && parent !== (config.parentAgentId ?? '')) {
    if (parent) config.parentAgentId = parent
    else delete config.parentAgentId
    changed.push('parentAgentId')
  }
  set('isManager', patch.isManager)
  if (patch.sectionId !== undefined && patch.sectionId !== config.sectionId) {
    config.sectionId = patch.sectionId
    changed.push('department')
  }
  set('agentRole', patch.agentRole)
  if (patch.workingDirectory !== undefined && changeFolder(config, patch.workingDirectory.trim())) {
    changed.push('workingDirectory')
  }
  if (patch.budgetPerDay !== undefined && changeBudget(config, patch.budgetPerDay)) changed.push('budgetPerDay')
  if (patch.triggers && changeTriggers(config, patch.triggers)) changed.push('triggers')
  // Only the editor names the way in which an agent is run. When a chat changes it, it follows from what was changed.
  if (patch.frequencyMode === undefined && (changed.includes('schedule') || changed.includes('triggers'))) {
    delete config.frequencyMode
  }
  set('frequencyMode', patch.frequencyMode)
  return changed
}

/** It said no more than the role, or stood in the prompt that the user has replaced. */
function isGoalReplaced({ role, goal, promptToFollow = '' }: AgentConfig, now: AgentConfig): boolean {
  const text = goal?.trim()
  if (!text || text === role?.trim()) return Boolean(text)
  return promptToFollow !== now.promptToFollow && promptToFollow.includes(text) && !now.role.includes(text)
}

function changeSchedule(config: AgentConfig, schedule: string, now: number): boolean {
  if (schedule === (config.schedule ?? '')) return false
  if (schedule) config.schedule = schedule
  else delete config.schedule
  const others = config.triggers.filter((trigger) => trigger?.type !== 'cron')
  config.triggers = [...others, ...createCronTriggers(schedule, now)]
  return true
}

function changeFolder(config: AgentConfig, folder: string): boolean {
  const { projectPath = '', ...others } = config.workspace ?? {}
  if (folder === projectPath) return false
  config.workspace = folder ? { ...others, projectPath: folder } : others
  return true
}

/** An agent that rests because it has used up the budget before goes on. */
function changeBudget(config: AgentConfig, perDayTokens: number): boolean {
  const { status, budget } = config
  if (perDayTokens === budget.perDayTokens) return false
  const wasFull = budget.tokensUsedToday >= budget.perDayTokens
  config.budget = { ...budget, perDayTokens }
  if (status === 'paused' && wasFull && budget.tokensUsedToday < perDayTokens) config.status = 'idle'
  return true
}

/** Those of the schedule follow the schedule. */
function changeTriggers(config: AgentConfig, triggers: AgentTrigger[]): boolean {
  const ofSchedule = config.triggers.filter((trigger) => trigger?.type === 'cron')
  const wanted = [...ofSchedule, ...triggers.filter((trigger) => trigger?.type !== 'cron')]
  if (isDeepStrictEqual(wanted, config.triggers)) return false
  config.triggers = wanted
  return true
}

/** Turns what the tools write into a patch. */
export function normalizeAgentUpdates(
  config: AgentConfig,
  { wakeOnAgents, ...patch }: AgentToolPatch,
  { agents, now }: { agents: LoadedAgents; now: number },
): AgentUpdatePatch {
  if (!Array.isArray(wakeOnAgents)) return patch
  const ids = resolveSameOrgAgentIds(wakeOnAgents, config.orgId, config.id, agents)
  const others = config.triggers.filter((trigger) => trigger?.type !== 'agent_completion')
  return { ...patch, triggers: ids.length > 0 ? [...others, createCompletionTrigger(ids, now)] : others }
}

/** For whoever wants the agent to work after them: it would never begin, and nobody would know why. Empty when all are there. */
export function noteMissingUpstreams(
  wakeOnAgents: string[] | undefined,
  { id, orgId }: Pick<AgentConfig, 'id' | 'orgId'>,
  agents: LoadedAgents,
): string {
  const named = Array.isArray(wakeOnAgents) ? wakeOnAgents.filter((entry) => String(entry).trim()) : []
  const missing = named.filter((entry) => resolveSameOrgAgentIds([entry], orgId, id, agents).length === 0)
  if (missing.length === 0) return ''
  const names = missing.map((name) => `"${name}"`).join(' and ')
  return ` ${names} will not wake it: there is no other agent of that name in its organization.`
}

/** Each entry is an agent's id or its name. */
function resolveSameOrgAgentIds(entries: unknown[], orgId: string, excludeId: string, agents: LoadedAgents): string[] {
  const others = [...agents]
    .map(({ config }) => config)
    .filter((agent) => agent.orgId === orgId && agent.id !== excludeId)
  const ids = entries.flatMap((entry) => {
    const text = String(entry).trim()
    const found =
      others.find(({ id }) => id === text) ?? others.find(({ name }) => name.toLowerCase() === text.toLowerCase())
    return text && found ? [found.id] : []
  })
  return [...new Set(ids)]
}
