/** Agents get themselves helpers, find and ask those who can help, and look at the work that theirs follows on. */
import { errorMessage } from '../../../../window-bridge/result.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'
import { CHAIN_TOO_DEEP, MAX_CHAIN_DEPTH } from '../../manager/messaging/peer-messages.ts'
import type { SubAgentSpec } from '../../manager/messaging/sub-agents.ts'
import { isSameOrg } from '../../manager/messaging/team-directory.ts'
import { toolErrorResult, toolRefusal } from '../../runtime/run/tools/agent-tool.ts'
import type { AgentToolExecutors, ToolAnswer } from '../agent-tool-executor.ts'
import { needingText } from '../needing-text.ts'
import { checkNewAgent } from '../organisation/agent-fields.ts'
import { tellingFailures } from '../telling-failures.ts'

/**
 * Counted per run: the fifth message still goes out, the sixth is refused.
 */
const MAX_PEER_MESSAGES = 5

type Dependencies = { agentManager: AgentManager }

/**
 * The executors differ in how they report failure. `spawn_agent` and `hire_agent` are wrapped in
 * `tellingFailures`, so what they throw becomes the answer; `message_teammate` catches a failed
 * delivery itself, to name the recipient; and `markRefusal` handles services that report a refusal
 * as plain text.
 */
export function createTeammateTools({ agentManager }: Dependencies) {
  const { agents, upstreamRuns, subAgents, peerMessages, teammateSearch } = agentManager

  return {
    spawn_agent: tellingFailures(
      async ({ name, role, goal, schedule }, { parts }) => {
        // Comes before anything is created, and inside the wrapper, so that an error from it
        // reaches the model as "Failed to spawn agent: …".
        checkNewAgent({ name, role, goal, schedule })
        const maker = parts.agent.config
        const report = `You were created by ${maker.name}. Report your results back to ${maker.name} using message_agent.`
        // A child without a goal of its own gets one from its maker: "A garden" becomes "Sub-goal
        // of: A garden". If the maker has none either, it stays undefined. An omitted schedule
        // also stays undefined and isn't turned into text.
        const child = await agentManager.spawnChildAgent(maker.id, {
          name: textOf(name),
          role: `${textOf(role)}\n\n${report}`,
          goal: textOf(goal) || (maker.goal ? `Sub-goal of: ${maker.goal}` : undefined),
          schedule: schedule === undefined ? undefined : textOf(schedule),
        })
        return `Child agent "${child.name}" (${child.id}) created. It will report results back to you.`
      },
      (error) => `Failed to spawn agent: ${errorMessage(error)}`,
    ),

    hire_agent: tellingFailures(async (params, { parts }) => {
      checkNewAgent(params)
      // The cast checks nothing at run time; the fields have only been through `checkNewAgent`.
      return markRefusal(await subAgents.hireSubAgent(parts.agent.config.id, params as SubAgentSpec))
    }),

    fire_agent: ({ agentName }, { parts }) =>
      markRefusal(subAgents.fireSubAgent(parts.agent.config.id, textOf(agentName))),

    message_teammate: needingText('message', ({ agentName, message, waitForReply }, { run, parts }) => {
      if (run.peerMessageCount >= MAX_PEER_MESSAGES) {
        return toolRefusal(
          `Peer message limit reached (${MAX_PEER_MESSAGES} per run). Summarize your findings and complete the task with available information.`,
        )
      }
      // Counted before the depth check and the delivery, so a message that is refused for its
      // depth or fails on the way uses up one of the five as well.
      run.peerMessageCount++
      if (run.chainDepth >= MAX_CHAIN_DEPTH) return toolRefusal(CHAIN_TOO_DEEP)
      // The recipient's run is one step further down the chain: a run at depth 1 sends with depth
      // 2. Without the increase, agents that keep asking each other would not reach the limit.
      // Only a real `true` waits for the reply; the text "true" doesn't.
      const letter = {
        senderId: parts.agent.config.id,
        recipientName: textOf(agentName),
        text: textOf(message),
        waitForReply: waitForReply === true,
        chainDepth: run.chainDepth + 1,
      }
      return peerMessages
        .deliverPeerMessage(letter)
        .catch((error) => toolErrorResult(`${agentName} could not answer: ${errorMessage(error)}`))
    }),

    async find_teammate({ taskDescription }, { parts }) {
      const matches = await teammateSearch.findBestTeammate(parts.agent.config.id, textOf(taskDescription))
      if (matches.length === 0) return 'No teammates found for this task.'
      const lines = matches.map(
        ({ name, specialty, score, available }, index) =>
          `${index + 1}. ${name} (${specialty}) — score: ${score}, available: ${available}`,
      )
      return ['Top matches for your task:', ...lines].join('\n')
    },

    view_upstream_run({ agentId, runId }, { run, parts }) {
      // An id that `agents` doesn't hold counts as no colleague, so it is refused like one of
      // another organisation.
      const isColleague = (id: string) => {
        const other = agents.get(id)?.config
        return other !== undefined && isSameOrg(other, parts.agent.config)
      }
      const { upstreamAgentId } = run.context
      // A run id takes precedence, and `agentId` is then not looked at.
      if (runId) {
        const record = upstreamRuns.getRun(textOf(runId), upstreamAgentId)
        if (!record) return toolErrorResult(`Run not found: ${runId}`)
        // The organisation can be checked only now, since the record is what tells whose run it
        // is.
        if (isColleague(record.agentId)) return JSON.stringify(record)
        return toolErrorResult(`Run ${runId} belongs to a cross-org agent — not allowed`)
      }
      // An empty `agentId` falls back to the agent that woke this run. The check below applies to
      // either.
      const id = textOf(agentId) || upstreamAgentId
      if (!id) return toolErrorResult('No upstream agent to fetch — call with agentId or runId')
      if (!isColleague(id)) {
        return toolErrorResult(`Agent ${id} is not in the same org — cross-org access is not allowed`)
      }
      const record = upstreamRuns.getMostRecentCompletedRun(id)
      return record ? JSON.stringify(record) : toolErrorResult(`No completed run found for agent ${id}`)
    },
  } satisfies AgentToolExecutors
}

/**
 * `hireSubAgent` and `fireSubAgent` answer in text whether they succeed or not, and a refusal is
 * known by its prefix. "Successfully hired Sue" passes unchanged, while a text that starts with
 * "Error: " is turned into a refusal. The match is exact, including case and the space.
 */
function markRefusal(answer: string): ToolAnswer {
  return answer.startsWith('Error: ') ? toolRefusal(answer) : answer
}
