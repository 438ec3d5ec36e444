/** Agents look at each other, let others work side by side, stop and delete them. */
import { cutText } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { askToDeleteAgent } from '../../agent-permissions.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'
import { isSameOrg, teamMemberFromConfig } from '../../manager/messaging/team-directory.ts'
import type { ParallelOutcome } from '../../manager/pipeline/parallel-dispatch.ts'
import { getLastOutput } from '../../manager/status-rows.ts'
import type { ApprovalSubject } from '../../runtime/run/approvals.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { findAgent } from './find-agent.ts'

const SHOWN_OUTPUT = 200

type Dependencies = { agentManager: AgentManager }

/**
 * The executors share the one manager passed in, and take the calling agent from `parts.agent` on
 * each call. `list_agents`, `check_agent_status` and `parallel_dispatch` look names up in the
 * caller's scope through `team`, while `stop_agent` and `delete_agent` go through `findAgent`.
 * What goes wrong is mostly returned as an error result with words the model can act on, not
 * thrown.
 */
export function createTeamTools({ agentManager }: Dependencies) {
  const { agents, team } = agentManager

  return {
    list_agents(_params, { parts }) {
      const lines = team.listScopedAgentsFor(parts.agent.config.id).map((config) => {
        const { name, role, description } = teamMemberFromConfig(config)
        return [
          `- ${name} (${role})`,
          `status: ${config.status}`,
          ...(config.isManager ? ['manager'] : []),
          ...(description ? [`goal: ${description}`] : []),
        ].join(' | ')
      })
      // Joining no lines gives an empty string, which is falsy, so an empty group gets the
      // sentence.
      return lines.join('\n') || 'No agents available in your group.'
    },

    check_agent_status({ agentName }, { parts }) {
      // Two steps that can each come up empty: the scoped lookup by name, and then the agent
      // itself in `agents`. Both misses get the same answer.
      const found = team.findScopedAgentByName(parts.agent.config.id, textOf(agentName))
      const agent = found && agents.get(found.id)
      if (!agent) return toolErrorResult(`Agent "${agentName}" not found in your group`)
      const { name, role, status, failCount, schedule, goal } = agent.config
      // Only the start of the last output is shown, so that a long answer doesn't fill the
      // caller's context. Schedule, goal and output lose their line when they are empty.
      const output = cutText(getLastOutput(agent), SHOWN_OUTPUT)
      return [
        `Name: ${name}`,
        `Role: ${role}`,
        `Status: ${status}`,
        `Fail count: ${failCount}`,
        ...(schedule ? [`Schedule: ${schedule}`] : []),
        ...(goal ? [`Goal: ${goal}`] : []),
        ...(output ? [`Last output: ${output}`] : []),
      ].join('\n')
    },

    async parallel_dispatch({ subtasks }, { parts }) {
      const { id } = parts.agent.config
      const tasks: { agentId: string; task: string }[] = []
      // Each subtask is resolved and checked before the first one starts. One unknown name or
      // blank task therefore refuses the whole call, and no worker has begun by then.
      for (const { agentName, task } of subtasks as { agentName: string; task: string }[]) {
        const worker = team.findScopedAgentByName(id, agentName)
        if (!worker) return toolErrorResult(`Agent "${agentName}" not found in your group`)
        // A task of nothing but spaces counts as empty. The check trims, but the worker gets the
        // text as it was written.
        if (!task.trim()) return toolErrorResult(`The task of "${agentName}" is empty`)
        tasks.push({ agentId: worker.id, task })
      }
      const outcomes = await agentManager.executeParallel(id, tasks)
      // Whatever isn't `fulfilled` counts as failed: three outcomes of which two are fulfilled
      // give "2 succeeded, 1 failed".
      const succeeded = outcomes.filter(({ status }) => status === 'fulfilled').length
      const counts = `${succeeded} succeeded, ${outcomes.length - succeeded} failed`
      return `Dispatched ${outcomes.length} workers: ${counts}.\n\n${outcomes.map(describeOutcome).join('\n\n')}`
    },

    list_all_agents(_params, { parts }) {
      const agents = parts.agent.hooks.listAllAgents()
      // The id stands beside the name because `delete_agent` asks for it when a name leads to
      // another organization.
      return agents.map(({ id, name, status }) => `- ${name} (${id}) | status: ${status}`).join('\n')
    },

    stop_agent({ agentName }, { parts }) {
      const found = findAgent(agentName, parts.agent.config.id, agentManager)
      if (!found.ok) return toolErrorResult(found.error)
      const { id, name } = found.agent
      agentManager.stopAgent(id)
      return `Stopped agent "${name}" (${id}).`
    },

    async delete_agent({ agentName }, setting) {
      const { config } = setting.parts.agent
      const found = findAgent(agentName, config.id, agentManager)
      if (!found.ok) return toolErrorResult(found.error)
      const { id, name } = found.agent
      // Ids are compared after the lookup, so it doesn't matter whether the agent gave its own
      // name or its id.
      if (id === config.id) return toolErrorResult('An agent cannot delete itself.')
      // Asked twice, a name would first mean a colleague, and then a namesake of theirs elsewhere.
      if (agentName !== id && !isSameOrg(found.agent, config)) {
        // The message carries the id. When the model calls again with it, `agentName` equals `id`
        // and the condition above lets the call through.
        return toolErrorResult(`"${name}" (${id}) is in another organization. Give the id in place of the name.`)
      }
      const ask = (subject: ApprovalSubject) => setting.requestApproval(subject)
      // Must be awaited before the deletion below: any text that comes back is a refusal, and it
      // is worded to follow "Deletion".
      const refusal = await askToDeleteAgent(setting.parts.agent, found.agent, setting.run.context, ask)
      if (refusal) return toolErrorResult(`Deletion ${refusal}.`)
      agentManager.deleteAgent(id)
      return `Deleted agent "${name}" (${id}).`
    },
  } satisfies AgentToolExecutors
}

/**
 * Formats one worker's part of the `parallel_dispatch` answer. Index 0 of a worker Ann who
 * finished in 1200 ms starts with "[1] Ann — FULFILLED (1200ms)". Blank output becomes "(no
 * output)", and an error without text becomes "Error: unknown".
 */
function describeOutcome(outcome: ParallelOutcome, index: number): string {
  const { agentName, status, durationMs } = outcome
  const answer =
    outcome.status === 'fulfilled' ? outcome.output.trim() || '(no output)' : `Error: ${outcome.error || 'unknown'}`
  return `[${index + 1}] ${agentName} — ${status.toUpperCase()} (${durationMs}ms)\n${answer}`
}
