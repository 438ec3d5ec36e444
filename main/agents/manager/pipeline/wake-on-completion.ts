/** Agents that are to work after others are woken when a run of those has ended, and told how. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { AgentTrigger } from '../../agent-config.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { RunJobOptions } from '../queue/run-job.ts'

/** Agents that wake each other in a circle would never stop. */
const MAX_WAKE_CHAIN_DEPTH = 5

export type RunEndedEvent = {
  agentId: string
  runId: string
  status: 'completed' | 'failed'
  finalReply: string | null
  /** How many wakes have led to the run that has ended. */
  upstreamWakeChainDepth: number
  /** Who was woken to read how its task has ended. */
  toldAgentIds: string[]
}

type Dependencies = {
  agents: LoadedAgents
  executeAgent: (agentId: string, task: string, options: RunJobOptions) => Promise<AgentRunResult>
  log: (message: string) => void
}

export function dispatchWakeOnCompletion(event: RunEndedEvent, { agents, executeAgent, log }: Dependencies): void {
  const { agentId, runId, status, finalReply, upstreamWakeChainDepth, toldAgentIds } = event
  if (upstreamWakeChainDepth >= MAX_WAKE_CHAIN_DEPTH) {
    log(`[wake-on-completion] depth cap (${MAX_WAKE_CHAIN_DEPTH}) reached; not waking further`)
    return
  }
  const upstream = agents.get(agentId)?.config
  if (!upstream) return
  const options: RunJobOptions = {
    source: 'agent_completion',
    upstreamAgentId: agentId,
    upstreamAgentName: upstream.name,
    upstreamRunId: runId,
    upstreamFinalReply: finalReply,
    upstreamStatus: status,
    wakeChainDepth: upstreamWakeChainDepth + 1,
  }
  const downstream = [...agents].filter(
    (agent) =>
      ![agentId, ...toldAgentIds].includes(agent.config.id) &&
      agent.config.orgId === upstream.orgId &&
      waitsFor(agent, agentId),
  )
  for (const { config } of downstream) {
    executeAgent(config.id, `wake-on-completion of ${upstream.name}`, options).catch((error) =>
      log(`[wake-on-completion] executeAgent failed: ${errorMessage(error)}`),
    )
  }
}

/**
 * For a run that an agent asks of another. One that was woken when the other had finished, and writes to it, would otherwise be
 * woken again by the answer, without end.
 */
export function wakeChainOf(sender: LoadedAgent | undefined): Pick<RunJobOptions, 'wakeChainDepth'> {
  const wakeChainDepth = sender?.queue.getActiveRun()?.wakeChainDepth
  return wakeChainDepth ? { wakeChainDepth } : {}
}

function waitsFor(agent: LoadedAgent, upstreamId: string): boolean {
  const { triggers } = agent.config
  if (!triggers.some((trigger) => isWokenBy(trigger, upstreamId))) return false
  return !['paused', 'stopped', 'failed', 'pending_approval'].includes(agent.refreshStatus())
}

/** Triggers are stored as they were given, so any shape may come. */
function isWokenBy(trigger: AgentTrigger | null, upstreamId: string): boolean {
  if (trigger?.type !== 'agent_completion' || !trigger.enabled) return false
  const ids: unknown = trigger.config?.upstreamAgentIds
  return Array.isArray(ids) && ids.includes(upstreamId)
}
