/** Who there is, and how they are doing. */
import type { AgentStatusRow } from '../../../../window-bridge/agents.ts'
import type { LoadedAgent } from '../../../agents/manager/loaded-agents.ts'
import { getLastOutput } from '../../../agents/manager/status-rows.ts'
import { cutText, markCut } from '../../../cut-text.ts'
import type { ToolExecutors } from '../define-tools.ts'
import { fitsAnswer } from '../fits-answer.ts'
import type { AgentToolKit } from './agent-tool-kit.ts'

/**
 * From this many failures on, an agent is shown as failed, whatever its status says.
 */
const MAX_FAILURES = 3
const SHOWN_OUTPUT = 120
/**
 * Applies to the newest output in check_agent_status. Earlier runs get MAX_EARLIER_OUTPUT instead,
 * so that five of them don't crowd the answer.
 */
const MAX_OUTPUT = 7_000
const RUNS_TOLD = 5
const MAX_TASK = 240
const MAX_EARLIER_OUTPUT = 1_000
/**
 * A status that is missing here is shown by its own word with a black circle.
 */
const STATUSES: Partial<Record<AgentStatusRow['status'], [icon: string, text: string]>> = {
  running: ['🟢', 'Running'],
  idle: ['🟡', 'Idle'],
  paused: ['🟡', 'Paused'],
  created: ['🟡', 'Created'],
  stopped: ['🔴', 'Stopped'],
  failed: ['⚠️', 'Failed'],
}

export function createAgentStatusTools(kit: AgentToolKit) {
  const { agentManager, getActiveOrgId, orgChart } = kit.services

  return {
    list_agents: kit.tool(() => {
      const orgId = getActiveOrgId()
      // With no active organisation, the agents of all of them are listed.
      const agents = agentManager.listAgents().filter((agent) => !orgId || agent.orgId === orgId)
      if (agents.length === 0) return { summary: 'No agents created yet.' }
      // Looked up once for the whole list. The function that it returns is then asked for each
      // agent, and its answer overrides the fields of the row.
      const findReporting = orgChart.lookUpReporting()
      const described = agents.map((agent) => describeAgent({ ...agent, ...findReporting(agent) }, agents))
      const summary = described.map((lines) => lines.join('\n')).join('\n\n')
      const count = agents.length
      // If the full text is too long, the first line of each agent is kept and the rest dropped,
      // so that no agent is missing from the list.
      if (fitsAnswer(summary)) return { summary, count }
      const note = 'There is room for the state of each alone. check_agent_status tells more of one.'
      return { count, note, summary: described.map(([head]) => head).join('\n') }
    }),

    check_agent_status: kit.tool((args) => {
      const { id } = kit.requireAgent(args)
      const row = agentManager.listAgents().find((one) => one.id === id)
      const details = agentManager.records.getAgentDetails(id)
      const agent = agentManager.agents.get(id)
      // The three come from different places, and the answer needs all of them.
      if (!row || !details || !agent) return { error: `Agent "${id}" not found.` }
      const { name, status, role, goal, model, schedule, tokensToday, tokenBudget, failCount } = row
      // The chart's department comes first, then the one in the row, then "Unassigned".
      const { isManager, departmentName = row.departmentName ?? 'Unassigned' } = orgChart.lookUpReporting()(row)
      const { triggers, customToolCount } = details
      const crons = triggers.filter(({ type }) => type === 'cron').map(({ expression }) => expression)
      const others = triggers.filter(({ type }) => type !== 'cron').map(describeTrigger)
      return {
        ...{ id, name, status, goal: goal || 'No goal set', department: departmentName },
        ...{ isManager, model, schedule: schedule || 'none', tokensToday, tokenBudget, failCount },
        cronSchedules: crons.length > 0 ? crons : 'none',
        activeTriggers: others.length > 0 ? others : 'none',
        customTools: customToolCount > 0 ? `${customToolCount} custom tool(s) in workspace/tools/` : 'none',
        // What an agent has found out by the clock is told nowhere else.
        lastOutput: markCut(getLastOutput(agent), MAX_OUTPUT) || 'No output yet',
        role,
        runs: describeRuns(agent),
      }
    }),
  } satisfies ToolExecutors
}

/** Oldest first, and then what is at work or waits. The user may ask what became of a task that others have followed. */
function describeRuns(agent: LoadedAgent) {
  const { ledger, queue } = agent
  const lastOutput = getLastOutput(agent)
  const ended = ledger.list(RUNS_TOLD).map(({ runId, status, finishedAt, taskPreview: task, outputPreview, error }) => {
    const finished = describeTime(finishedAt)
    // An error counts more than any output. The queue may still hold the whole result of a run;
    // once it does not, the preview from the ledger has to do.
    const output = error || queue.get(runId)?.result?.output || outputPreview || ''
    // An output equal to the agent's last one is left out, because check_agent_status already
    // tells that one at greater length.
    return { task, status, finished, ...(output !== lastOutput && { output: markCut(output, MAX_EARLIER_OUTPUT) }) }
  })
  // These have neither an end nor an output yet, so they carry just the task and the status.
  return [...ended, ...queue.listOpen().map(({ task, status }) => ({ task: cutText(task, MAX_TASK), status }))]
}

/**
 * Written out with the day of the week, in the time zone of the machine.
 */
function describeTime(time: number): string {
  return new Date(time).toLocaleString('en-US', { dateStyle: 'full', timeStyle: 'short' })
}

/**
 * The first line must make sense alone, since list_agents may keep nothing else. The others are
 * indented beneath it.
 */
function describeAgent(agent: AgentStatusRow & { superiorId: string | undefined }, agents: AgentStatusRow[]): string[] {
  const { id, model, adapterType, isManager, agentRole, goal, schedule, superiorId, lastOutput } = agent
  const { runState, queuedJobs = 0, blockedReason, tokensToday, tokenBudget, lastRunStatus, lastRunFinishedAt } = agent
  const hasFailedOften = agent.failCount >= MAX_FAILURES
  const [icon, status] = STATUSES[agent.status] ?? ['⚫', agent.status]
  const state = hasFailedOften ? `Failed (${agent.failCount} consecutive failures)` : status
  const isBlocked = runState === 'blocked'
  const isQueued = runState === 'queued' && queuedJobs > 0
  // Parts that don't apply turn out false or empty and are filtered out, so no stray comma
  // remains.
  const details = [
    `id: ${id}`,
    agent.departmentName && `department: ${agent.departmentName}`,
    `model: ${model}`,
    adapterType !== 'openai_inprocess' && `adapter: ${adapterType}`,
    isManager && 'MANAGER',
  ].filter(Boolean)
  // Searched among the listed agents only. A superior who is not in that list is shown by id.
  const superior = agents.find((other) => other.id === superiorId)
  const rest = [
    superiorId && `Reports to: ${superior?.name ?? superiorId}`,
    agentRole && `Role: ${agentRole}`,
    goal && `Goal: ${goal}`,
    schedule && `Schedule: ${schedule}`,
    queuedJobs > 0 && `Queue: ${queuedJobs} pending run(s)`,
    isBlocked && blockedReason && `Blocked: ${blockedReason}`,
    `Tokens today: ${shorten(tokensToday)} / ${shorten(tokenBudget)}`,
    lastRunFinishedAt && `Last run: ${lastRunStatus}, ${describeTime(lastRunFinishedAt)}`,
    lastOutput && `Last output: ${cutText(lastOutput, SHOWN_OUTPUT)}`,
  ].filter(Boolean)
  // Being queued is told with its number, as in " (2 queued)". Being blocked is told only when
  // there is a reason, which then has a line of its own below.
  const waiting = isQueued ? ` (${queuedJobs} queued)` : isBlocked && blockedReason ? ' (blocked)' : ''
  const head = `${hasFailedOften ? '⚠️' : icon} ${agent.name} — ${state}${waiting} (${details.join(', ')})`
  return [head, ...rest.map((line) => `   ${line}`)]
}

function describeTrigger({ type, path, fromAgent }: { type: string; path?: string; fromAgent?: string }): string {
  if (type === 'file_watch') return `file_watch: ${path}`
  return type === 'agent_message' ? `agent_message from ${fromAgent}` : type
}

/**
 * 950 stays "950", 200,000 becomes "200.0k" and 1,500,000 becomes "1.5M".
 */
function shorten(tokens: number): string {
  if (tokens >= 1_000_000) return `${(tokens / 1_000_000).toFixed(1)}M`
  return tokens >= 1_000 ? `${(tokens / 1_000).toFixed(1)}k` : `${tokens}`
}
