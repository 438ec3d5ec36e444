/** How an agent is doing, and who made it, in words. */
import type { AgentStatusRow } from '../../window-bridge/agents.ts'

const DAY_MS = 86_400_000

export type AgentHealth = 'active' | 'healthy' | 'idle' | 'blocked' | 'never'

const LABELS: Record<AgentHealth, string> = {
  active: 'Active',
  healthy: 'Healthy',
  idle: 'Idle',
  blocked: 'Blocked',
  never: 'Never run',
}

export const healthLabel = (health: AgentHealth): string => LABELS[health]

/** The state of a `StatusDot`. */
export function healthColor(health: AgentHealth): 'complete' | 'error' | 'idle' {
  if (health === 'active' || health === 'healthy') return 'complete'
  return health === 'blocked' ? 'error' : 'idle'
}

/** Its last run counts, not whether it is paused. */
export function agentHealth(agent: AgentStatusRow, now = Date.now()): AgentHealth {
  const { lastRunStatus, lastRunFinishedAt } = agent
  const runState = currentRunState(agent)
  if (isOneOf(runState, ['running', 'queued', 'retrying'])) return 'active'
  if (isOneOf(runState, ['blocked', 'failed']) || hasFailed(agent)) return 'blocked'
  if (!lastRunStatus && !lastRunFinishedAt) return 'never'
  const isFresh = lastRunFinishedAt !== undefined && now - lastRunFinishedAt < DAY_MS
  return lastRunStatus === 'completed' && isFresh ? 'healthy' : 'idle'
}

export function hasFailed({ lastRunStatus }: AgentStatusRow): boolean {
  return isOneOf(lastRunStatus, ['failed', 'blocked'])
}

export function isRunning(agent: AgentStatusRow): boolean {
  return agent.status === 'running' || isOneOf(currentRunState(agent), ['running', 'queued', 'waiting', 'retrying'])
}

/** What is queued for an agent that rests only begins once the user runs it. */
function currentRunState({ runState, status }: AgentStatusRow): AgentStatusRow['runState'] {
  return runState === 'queued' && isOneOf(status, ['paused', 'stopped', 'failed']) ? 'idle' : runState
}

function isOneOf(state: string | undefined, states: string[]): boolean {
  return state !== undefined && states.includes(state)
}

/** The coding CLIs go by what the user's plan allows. */
export function hasTokenLimit({ adapterType }: Pick<AgentStatusRow, 'adapterType'>): boolean {
  return adapterType === 'openai_inprocess'
}

/** Why the agent does nothing by itself, whatever its schedule says, and how it goes on. */
export function restReason(agent: AgentStatusRow): string | null {
  const { status, tokensToday, tokenBudget } = agent
  if (status === 'stopped') return 'Stopped: it does nothing by itself until you run it.'
  if (status === 'failed') return 'It rests after several failures. Run it to let it go on.'
  if (status !== 'paused') return null
  if (!hasTokenLimit(agent) || tokensToday < tokenBudget)
    return 'Paused after several failures. Run it to let it go on.'
  return `Paused: it has used up its ${tokenBudget.toLocaleString()} tokens for today, and goes on tomorrow. Ask Tarvio in the chat to give it more.`
}

export function creatorLabel({ spawnedBy, spawnedByName: name }: AgentStatusRow): string {
  if (spawnedBy === 'agent') return `Created by ${name || 'another agent'}`
  if (spawnedBy === 'orb') return `Created by ${name || 'Tarvio'}`
  if (!name || name.startsWith('Tarvio')) return 'Created by you' // in the chat, or through a coding CLI
  return /^imported from/i.test(name) ? name : `Imported from ${name}`
}
