/** Agents hand each other work, report on it, judge it and turn to those above them. */
import type { DelegatedTask, EscalationType, TaskSource } from '../../../../window-bridge/agent-tasks.ts'
import { cutText, markCut } from '../../../cut-text.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import type { AgentManager } from '../../manager/agent-manager.ts'
import type { TeamDirectory } from '../../manager/messaging/team-directory.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import { appendInboxMessage, makeInboxMessage } from '../../runtime/tasks/inbox.ts'
import type { TaskParty } from '../../runtime/tasks/task-coordinator.ts'
import type { ReviewDecision } from '../../runtime/tasks/task-ledger.ts'
import type { TaskNotification } from '../../runtime/tasks/task-notification.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { needingText } from '../needing-text.ts'

/**
 * Characters of a task repeated in the answer of `delegate_task`. The worker still gets the whole
 * text, and `list_tasks` shows it uncut.
 */
const SHOWN_OF_TASK = 100
/**
 * Limit for one result in `list_tasks`, so that a few long results don't fill the context of the
 * model. The stored result stays whole.
 */
const SHOWN_OF_RESULT = 2_000

type Dependencies = {
  agentManager: Pick<AgentManager, 'agents'> & {
    team: Pick<TeamDirectory, 'findScopedAgentByName' | 'findManagerOf' | 'listScopedAgentsFor'>
  }
}

/**
 * The tools that name a colleague look it up among those the caller can reach and hand the rest to
 * `parts.tasks`. Mistakes such as an unknown name come back as error results, not exceptions, so
 * the model can read them and try again.
 */
export function createTaskTools({ agentManager: { agents, team } }: Dependencies) {
  const findColleague = (params: Record<string, unknown>, { parts }: ToolSetting) =>
    team.findScopedAgentByName(parts.agent.config.id, textOf(params['agentName']))

  /** Names change, and models guess them. */
  const refuseName = ({ agentName }: Record<string, unknown>, { parts }: ToolSetting) => {
    const names = team.listScopedAgentsFor(parts.agent.config.id).map(({ name }) => name)
    return toolErrorResult(`Agent "${agentName}" not found. You can reach: ${names.join(', ') || 'nobody'}.`)
  }

  /** Nobody wakes who rests, and the sender would wait for an answer without end. */
  const noteRest = ({ id, name }: TaskParty): string => {
    // An agent that is no longer there gets no note. The budget is looked at first, so its note
    // wins where both would apply.
    const agent = agents.get(id)
    if (agent?.waitsForBudget) return ` ${name} has used up its tokens of today and reads it tomorrow.`
    return agent?.isAtRest ? ` ${name} is ${agent.config.status} now and reads it only when it works again.` : ''
  }

  return {
    list_tasks({ status, agentName }, { parts }) {
      // A filter left out, or empty, lets every task pass. Names are compared without case, the
      // status exactly.
      const assignee = textOf(agentName).toLowerCase()
      const tasks = parts.tasks
        .getTaskLedgerEntries()
        .filter((task) => !status || task.status === status)
        .filter((task) => !assignee || task.assigneeAgentName.toLowerCase() === assignee)
      return tasks.map(describeTask).join('\n') || 'No matching tasks.'
    },

    execute_agent: needingText('task', (params, setting) => {
      const worker = findColleague(params, setting)
      if (!worker) return refuseName(params, setting)
      // The source is what tells this task from one of `delegate_task` in the ledger:
      // `coordinator` here, `peer` there.
      const { taskId } = delegate(params, worker, 'coordinator', setting)
      return `Delegated task ${taskId} to ${params['agentName']}.${noteRest(worker)}`
    }),

    delegate_task: needingText('task', (params, setting) => {
      const worker = findColleague(params, setting)
      if (!worker) return refuseName(params, setting)
      const { taskId } = delegate(params, worker, 'peer', setting)
      const task = cutText(textOf(params['task']), SHOWN_OF_TASK)
      return `Task ${taskId} delegated to ${params['agentName']}: ${task}${noteRest(worker)}`
    }),

    review_task({ taskId, decision, feedback }, { parts }) {
      const id = textOf(taskId)
      // Has to come before the review, as the ledger also holds tasks the caller was given, and
      // nobody judges its own work. The error names the tool to use instead.
      if (parts.tasks.isGiven(id)) {
        return toolErrorResult(`Task "${id}" was given to you. Tell its owner of the result with report_task_status.`)
      }
      const answer = parts.tasks.reviewDelegatedTask(id, decision as ReviewDecision, optionalText(feedback))
      return answer.success ? `Task ${id} marked ${decision}.` : toolErrorResult(answer.error)
    },

    report_task_status: needingText('taskId', (params, setting) => {
      const recipient = findColleague(params, setting)
      if (!recipient) return refuseName(params, setting)
      const { taskId, status, summary, result, evidence } = params
      // Nothing is sent unless the id and the recipient fit together. A made-up id ends here and
      // changes no ledger.
      const mistake = setting.parts.tasks.describeWrongReport(textOf(taskId), recipient)
      if (mistake) return toolErrorResult(mistake)
      // `evidence` is left out altogether when it was not given, so that the report has no empty
      // field for it.
      setting.parts.tasks.sendTaskStatusToAgent(recipient, {
        taskId: textOf(taskId),
        status: status as TaskNotification['status'],
        summary: textOf(summary),
        result: textOf(result),
        ...(evidence !== undefined && { evidence: textOf(evidence) }),
      })
      return `Reported ${status} for task ${taskId} to ${params['agentName']}.`
    }),

    message_agent: needingText('message', (params, setting) => {
      const { agentName, message } = params
      const recipient = findColleague(params, setting)
      if (!recipient) return refuseName(params, setting)
      const { config } = setting.parts.agent
      const router = setting.parts.tasks.getTaskRouter()
      // The router looks for a report within the text. `notification` is set only if it finds a
      // valid one: with the status `failed` the answer speaks of a task update, with `done` of a
      // plain message.
      const { notification } = router.sendDirectMessage(config, recipient, textOf(message))
      const sent = notification
        ? `Task update ${notification.status} sent to ${agentName} for ${notification.taskId}.`
        : `Message sent to ${agentName}.`
      return sent + noteRest(recipient)
    }),

    message_manager: needingText('message', ({ message, type = 'info' }, { parts }) => {
      const { config, hooks } = parts.agent
      const manager = team.findManagerOf(config.id)
      if (!manager) {
        // Without a manager no task is made: the message goes to the windows and to the user, and
        // there is no id to wait for.
        const content = `[Manager escalation] ${textOf(message)}`
        const { id: agentId, name: agentName, color } = config
        const timestamp = parts.services.now()
        parts.services.broadcastToWindows('tarvio:agent-message', { agentId, agentName, color, timestamp, content })
        hooks.tellUser(content)
        return 'No manager found. Escalated to main chat.'
      }
      const escalation = {
        task: textOf(message),
        source: 'escalation',
        escalationType: type as EscalationType,
      } as const
      // Escalations take the same way as delegated work, so the manager gets a task with an id and
      // its answer finds the way back to the caller.
      const { taskId } = parts.tasks.delegateTaskToAgent(manager, escalation)
      return `Escalation ${taskId} sent to manager ${manager.name}.${noteRest(manager)}`
    }),

    broadcast_department: needingText('message', ({ message }, { parts }) => {
      const { config, hooks } = parts.agent
      // The filter also delivers: it writes the letter and keeps only those who got one. The
      // sender and anybody without a directory drop out, so the count in the answer is that of
      // letters written.
      const reached = hooks.getDepartmentAgents().filter(({ id: to }) => {
        const agentDir = to === config.id ? undefined : hooks.getAgentDir(to)
        if (!agentDir) return false
        const letter = {
          from: config.id,
          fromName: config.name,
          to,
          type: 'message',
          content: textOf(message),
        } as const
        appendInboxMessage(agentDir, makeInboxMessage(letter, parts.services.now()))
        return true
      })
      // Wakes them only after all letters are written, so whoever starts finds the message already
      // in its inbox.
      for (const { id } of reached) hooks.wakeAgent(id, `Broadcast from ${config.name}`)
      return `Broadcast sent to ${reached.length} agents.`
    }),
  } satisfies AgentToolExecutors
}

function delegate(params: Record<string, unknown>, worker: TaskParty, source: TaskSource, { parts }: ToolSetting) {
  // An empty text counts as not given, since the spreads below add only what is truthy.
  const [context, acceptanceCriteria] = [params['context'], params['acceptanceCriteria']].map(optionalText)
  return parts.tasks.delegateTaskToAgent(worker, {
    task: textOf(params['task']),
    source,
    ...(context && { context }),
    ...(acceptanceCriteria && { acceptanceCriteria }),
  })
}

/**
 * Keeps "not given" apart from an empty text, which `textOf` alone would not do.
 */
function optionalText(value: unknown): string | undefined {
  return value === undefined ? undefined : textOf(value)
}

function describeTask(task: DelegatedTask): string {
  const { id, status, assigneeAgentName, source, escalationType = 'info', scratchpadPath, latestSummary } = task
  // Parts that are missing leave no empty column. A task of Bob without scratchpad or summary
  // reads `- task-1 | completed | assignee: Bob | source: coordinator`; an escalation shows its
  // type in capitals in place of the source.
  const line = [
    `- ${id}`,
    status,
    `assignee: ${assigneeAgentName}`,
    source === 'escalation' ? `escalation: ${escalationType.toUpperCase()}` : `source: ${source}`,
    ...(scratchpadPath ? [`scratchpad: ${scratchpadPath}`] : []),
    ...(latestSummary ? [`summary: ${latestSummary}`] : []),
  ].join(' | ')
  const result = task.latestResult ? `\n  Result: ${markCut(task.latestResult, SHOWN_OF_RESULT)}` : ''
  return `${line}\n  Task: ${task.task}${result}`
}
