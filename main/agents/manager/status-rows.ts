/** The agents as the pages list them. Something of one changes all the time, so only its row is made anew. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AgentStatusRow } from '../../../window-bridge/agents.ts'
import type { AgentAutomationSummary } from '../../../window-bridge/automation-traces.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import type { CuaTraceStore } from '../../computer-use/traces/trace-store.ts'
import type { AgentConfig } from '../agent-config.ts'
import { inferAgentRole } from '../agent-roles.ts'
import type { LoadedAgent, LoadedAgents } from './loaded-agents.ts'
import type { AgentDeliveries, AgentSections } from './organisation.ts'
import type { AgentTriggers } from './triggers/agent-triggers.ts'

const SHOWN_OUTPUT = 200
/** Pushes may take this part of the time. With thousands of agents, those that come too fast are joined. */
const MAX_SHARE_OF_TIME = 1 / 20
/** For a user who changes one agent after another and wants to see each change at once. */
const BURST_MS = 3_000
const SLICE_MS = 20

/** Looked up for each listing. */
type Counted = 'unreadInboxCount' | 'taskSummary' | 'automationSummary'

type Dependencies = {
  agents: LoadedAgents
  agentSections: Pick<AgentSections, 'getSectionForAgent'>
  agentDeliveries: Pick<AgentDeliveries, 'countByAgent'>
  traceStore: Pick<CuaTraceStore, 'automationSummaryByAgent'>
  others: () => { agentTriggers: Pick<AgentTriggers, 'hasCron'> }
  broadcastToWindows: PushToPages
}

export class StatusRows {
  readonly #dependencies: Dependencies
  readonly #rows = new WeakMap<LoadedAgent, AgentStatusRow>()
  #paidUntil = 0
  #nextPush: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  listAgents(): AgentStatusRow[] {
    const { agents, traceStore } = this.#dependencies
    const automation = traceStore.automationSummaryByAgent()
    return Array.from(agents, (agent) => this.#getRow(agent, automation.get(agent.config.id)))
  }

  /** What each row tells is read from several files. Of a thousand agents that takes long, so the app goes on meanwhile. */
  async prepare(signal: AbortSignal): Promise<void> {
    const { agents, traceStore } = this.#dependencies
    const automation = traceStore.automationSummaryByAgent()
    let sliceEnd = performance.now() + SLICE_MS
    for (const agent of agents) {
      this.#getRow(agent, automation.get(agent.config.id))
      if (performance.now() < sliceEnd) continue
      await nextTurn()
      if (signal.aborted) return
      sliceEnd = performance.now() + SLICE_MS
    }
  }

  /** For a change that the pages see when they next ask, or are told of another. */
  noteChange(agent: LoadedAgent): void {
    this.#rows.delete(agent)
  }

  /** Tells of these agents, or that others have come or gone. */
  broadcastStatus(...changed: LoadedAgent[]): void {
    for (const agent of changed) this.noteChange(agent)
    const waitMs = this.#paidUntil - BURST_MS - performance.now()
    if (waitMs <= 0) this.#push()
    else this.#nextPush ??= setTimeout(() => this.#push(), waitMs)
  }

  close(): void {
    clearTimeout(this.#nextPush)
    this.#nextPush = undefined
  }

  #push() {
    this.close()
    const startedAt = performance.now()
    this.#dependencies.broadcastToWindows('tarvio:agent-status-update', this.listAgents())
    const cost = performance.now() - startedAt
    this.#paidUntil = Math.max(this.#paidUntil, startedAt) + cost / MAX_SHARE_OF_TIME
  }

  #getRow(agent: LoadedAgent, automationSummary: AgentAutomationSummary | undefined): AgentStatusRow {
    const { config, openWork } = agent
    const { unreadInboxCount, taskSummary } = openWork
    const known = this.#rows.get(agent)
    const isCurrent =
      known?.unreadInboxCount === unreadInboxCount &&
      known.taskSummary === taskSummary &&
      known.automationSummary === automationSummary &&
      config.status !== 'running' && // what it uses and says changes without a word
      known.status === agent.refreshStatus() &&
      known.tokensToday === agent.tokensToday && // a new day has begun
      this.#isAtPlace(known, config) // the organisation is changed without a word too
    if (isCurrent) return known
    const row = {
      ...this.#createRow(agent),
      unreadInboxCount,
      taskSummary,
      ...(automationSummary && { automationSummary }),
    }
    this.#rows.set(agent, row)
    return row
  }

  #isAtPlace(row: AgentStatusRow, { id, orgId, divisionId }: AgentConfig): boolean {
    const section = this.#dependencies.agentSections.getSectionForAgent(id)
    return (
      row.orgId === orgId &&
      row.divisionId === divisionId &&
      row.sectionId === section?.id &&
      row.departmentName === section?.name
    )
  }

  #createRow(agent: LoadedAgent): Omit<AgentStatusRow, Counted> {
    const { config, agentDir, runtime } = agent
    const { agentSections, agentDeliveries, others } = this.#dependencies
    const section = agentSections.getSectionForAgent(config.id)
    const runs = agent.hasRuns ? agent.runState.getSnapshot() : undefined
    const row = {
      id: config.id,
      name: config.name,
      status: agent.refreshStatus(),
      browserSession: runtime?.getBrowserSessionInfo() ?? undefined,
      runState: runs?.state,
      queuedJobs: runs?.queuedJobs,
      activeRunId: runs?.activeRunId,
      lastRunId: runs?.lastRunId,
      lastRunStatus: runs?.lastRunStatus,
      lastRunSource: runs?.lastRunSource,
      lastRunStartedAt: runs?.lastRunStartedAt,
      lastRunFinishedAt: runs?.lastRunFinishedAt,
      blockedReason: runs?.blockedReason,
      model: config.model,
      lastOutput: getLastOutput(agent).slice(0, SHOWN_OUTPUT) || undefined,
      nextRun: others().agentTriggers.hasCron(config.id) ? config.schedule : undefined,
      tokensToday: agent.tokensToday,
      tokenBudget: config.budget.perDayTokens,
      failCount: config.failCount,
      createdAt: config.createdAt,
      deliveryCount: agentDeliveries.countByAgent(config.id),
      schedule: config.schedule,
      role: config.role,
      agentRole: config.agentRole || inferAgentRole(config.role, config.name),
      adapterType: config.adapterType ?? 'openai_inprocess',
      category: config.category,
      color: config.color,
      spawnedBy: config.spawnedBy,
      spawnedByName: config.spawnedByName,
      importedFromUrl: config.importedFromUrl,
      hasImportSpec: existsSync(join(agentDir, 'spec.json')),
      parentAgentId: config.parentAgentId,
      goal: config.goal,
      promptToFollow: config.promptToFollow,
      isManager: config.isManager,
      sectionId: section?.id,
      orgId: config.orgId,
      divisionId: config.divisionId,
      departmentName: section?.name,
      workingDirectory: config.workspace?.projectPath,
      triggers: config.triggers.filter(isRecord), // they are stored as they were given
      frequencyMode: config.frequencyMode,
    }
    return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined)) as typeof row &
      Omit<AgentStatusRow, Counted>
  }
}

/**
 * The runtime does not know what a coding CLI has said, what came before the app was started, nor why a run could not begin, as
 * without any model.
 */
export function getLastOutput(agent: LoadedAgent): string {
  const { adapterType = 'openai_inprocess', status } = agent.config
  if (status === 'running' || status === 'pending_approval') return '' // what it said before is not what it does now
  const { lastRunId, lastRunStatus } = agent.hasRuns ? agent.runState.getSnapshot() : {}
  const isInRuntime = adapterType === 'openai_inprocess' && lastRunStatus !== 'failed'
  const output = isInRuntime && agent.runtime?.getLastOutput()
  if (output) return output
  const run = lastRunId ? agent.queue.get(lastRunId) : undefined
  return run?.error || run?.result?.output || ''
}
