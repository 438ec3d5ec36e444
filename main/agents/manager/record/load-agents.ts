/** Reads all agents of the account. In one go while that is quick; with thousands of them, the windows get their turn. */
import { mkdirSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import { readAgentRecord } from './read-agent-record.ts'

const FIRST_SLICE_MS = 100
const SLICE_MS = 5
const INTERRUPTED = 'Cleared after crash recovery'

type Dependencies = {
  agents: LoadedAgents
  generalSectionId: string
  openAgent: (config: AgentConfig, agentDir: string) => LoadedAgent
  applyAgentProviderPolicy: (config: AgentConfig) => void
  /** Whether this instance may take over what was running. */
  ownsRuns: boolean
  /** Once the agent is known. */
  onLoaded: (agent: LoadedAgent) => void
  signal: AbortSignal
  now: () => number
  log: (message: string) => void
}

/** False when the folder can't be read, or the account was left meanwhile. */
export async function loadAgents(agentsDir: string, dependencies: Dependencies): Promise<boolean> {
  const { signal, log } = dependencies
  let entries: string[]
  try {
    entries = readdirSync(agentsDir)
  } catch {
    return false
  }
  let sliceEnd = performance.now() + FIRST_SLICE_MS
  for (const entry of entries) {
    if (entry.startsWith('.')) continue
    try {
      loadAgent(agentsDir, entry, dependencies)
    } catch (error) {
      log(`Failed to load agent ${entry}: ${errorMessage(error)}`)
      const file = join(agentsDir, entry, 'config.json')
      dependencies.agents.unreadable.set(entry, { file, error: errorMessage(error) })
    }
    if (performance.now() < sliceEnd) continue
    await nextTurn()
    if (signal.aborted) return false
    sliceEnd = performance.now() + SLICE_MS
  }
  return true
}

function loadAgent(agentsDir: string, entry: string, dependencies: Dependencies) {
  const { agents, generalSectionId, openAgent, ownsRuns, onLoaded, now, log } = dependencies
  const file = readJsonFile(join(agentsDir, entry, 'config.json'))
  if (!file.ok) {
    if (file.reason === 'missing' || !statSync(join(agentsDir, entry)).isDirectory()) return // no agent's folder
    throw new Error(file.error)
  }
  const stored = JSON.stringify(file.value)
  const { config, wasRunning } = readAgentRecord(file.value, {
    generalSectionId,
    position: agents.size,
    recovers: ownsRuns,
    now: now(),
    log,
  })
  const agentDir = join(agentsDir, config.id)
  // The user may have made a copy of the folder: saved over the agent, it would undo what has changed since.
  if (entry !== config.id && (agents.get(config.id) || mayBeFolderOf(config.id, agentDir))) {
    return log(`${entry} holds a copy of the agent ${config.id} and is left alone`)
  }
  if (entry !== config.id) mkdirSync(agentDir, { recursive: true })
  dependencies.applyAgentProviderPolicy(config)
  const agent = openAgent(config, agentDir)
  if (ownsRuns && (entry !== config.id || JSON.stringify(config) !== stored)) agent.save()
  agents.add(agent)
  if (ownsRuns && agent.hasRuns) recoverRuns(agent, wasRunning, log)
  onLoaded(agent)
}

/** Also where its file can't be read. */
function mayBeFolderOf(agentId: string, agentDir: string): boolean {
  const file = readJsonFile(join(agentDir, 'config.json'))
  return file.ok ? isRecord(file.value) && file.value.id === agentId : file.reason !== 'missing'
}

function recoverRuns(agent: LoadedAgent, wasRunning: boolean, log: (message: string) => void) {
  const { config, queue, runState } = agent
  if (wasRunning) {
    const blocked = queue.markQueuedBlocked(INTERRUPTED)
    agent.lostRuns = blocked
    const last = blocked.at(-1)
    if (last) {
      log(`[STABILITY] Cleared ${blocked.length} stale queue entries for "${config.name}"`)
      // Nobody else tells the user that this work was not done.
      runState.markFailed(last.id, last.source, 0, runState.getSnapshot().lastRunStartedAt)
    }
  }
  runState.recover(queue.getQueuedCount())
}
