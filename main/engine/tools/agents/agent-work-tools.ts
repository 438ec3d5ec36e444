/** Lets agents work, stops them, and changes who they are. */
import { DEFAULT_ORG_ID } from '../../../../window-bridge/organisation.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isNumber } from '../../../../window-bridge/shapes.ts'
import { noteOnUpdate, readUpdateRequest } from '../../../agents/manager/record/loose-requests.ts'
import { requireAnswer } from '../../../agents/runtime/run/require-answer.ts'
import type { AgentRunResult } from '../../../agents/runtime/run/run-options.ts'
import { cutText, markCut } from '../../../cut-text.ts'
import { STILL_AT_WORK } from '../../../deliveries/subscriptions/account-subscriptions.ts'
import type { ToolTurn } from '../../builtin-tool.ts'
import { nameOf, textOf } from '../argument-values.ts'
import type { ToolExecutors } from '../define-tools.ts'
import { type AgentToolKit, originOf, untilStopped } from './agent-tool-kit.ts'

/**
 * Carries out what the user asks of a single agent: work, a message, a stop, a deletion, or a
 * change to its name, rank or settings. An executor finds the agent through the shared kit before
 * it hands the request to the agent manager, its records or its messages. Those that start work
 * and wait for it pass through waitFor, which gives the run's result or null, and showAnswer turns
 * either one into fields of the tool's answer. A null is reported as still at work, not as a
 * failure.
 */
const SHOWN_OUTPUT = 500
const MAX_CONTINUATION = 8_000
/** Models promise to tell the user. */
const UNTOLD_END =
  'Nobody is told when it ends, unless you call `notify_me_when_agent_finishes`. `check_agent_status` tells what became of it.'

export function createAgentWorkTools(kit: AgentToolKit, log: (message: string) => void) {
  const { agentManager, orgBoard, accountSubscriptions } = kit.services
  const { records, userMessages } = agentManager

  // The run has already started when it gets here, so this governs only how long the tool call
  // waits for it. The origin of the turn goes along with the agent and the task, and the turn
  // itself lets a stop by the user end the wait.
  const waitFor = (run: Promise<AgentRunResult>, agentId: string, task: string, turn: ToolTurn) =>
    untilStopped(accountSubscriptions.waitForAgent(run, { agentId, task, ...originOf(turn) }), turn)

  return {
    stop_agent: kit.tool((args) => {
      const { id } = kit.requireAgent(args)
      agentManager.stopAgent(id)
      return { success: true, message: `Agent "${id}" has been stopped.` }
    }),

    delete_agent: kit.tool((args) => {
      const agent = kit.requireAgent(args, undefined, { wholeName: true })
      const { id } = agent
      // An exact id names one agent beyond doubt. Any other way of naming it must fit this agent
      // alone, because a deletion is permanent and two agents may share a name. The result is not
      // used, so the check can hold up the deletion only by throwing.
      if (nameOf(args['agent_id']) !== id) kit.lookup.requireOnlyOne(agent)
      agentManager.deleteAgent(id)
      return { success: true, message: `Agent "${id}" has been permanently deleted.` }
    }),

    message_agent: kit.tool(async (args, turn) => {
      const { id } = kit.requireAgent(args)
      const message = textOf(args['message'])
      if (!message.trim()) return { error: 'message is required.' }
      let isLate = false
      // Handed over before the wait begins and asked later, so it has to read isLate and the
      // signal afresh at each call. It says yes while this tool call can still deliver the reply,
      // and no once the turn was aborted or the wait ended with null.
      const isAwaited = () => !turn.signal.aborted && !isLate
      const reply = userMessages.messageAgent(id, message, { ...originOf(turn), isAwaited })
      const result = await waitFor(reply, id, message, turn)
      isLate = result === null
      return { success: true, ...showAnswer(result) }
    }),

    run_agent: kit.tool(async (args, turn) => {
      const task = textOf(args['task']).trim()
      if (!task) return { success: false, error: 'task is required' }
      const id = kit.lookup.resolveAgentId(args)
      if (id === null) return { success: false, error: 'Agent not found' }
      const agent = agentManager.getAgentConfig(id)?.name ?? id
      // The origin is spread last, so a field of the same name in it wins over the source and
      // requestedBy written here.
      const run = agentManager.executeAgent(id, task, { source: 'direct', requestedBy: 'user', ...originOf(turn) })
      const { wait = true } = args
      if (!wait) {
        // Nothing awaits the run on this path, so without this handler a failure would become an
        // unhandled rejection. It reaches the log only, as the tool has answered by then.
        run.catch((error) => log(`run_agent (wait=false) failed for ${id}: ${errorMessage(error)}`))
        return { success: true, agent, status: 'queued', note: UNTOLD_END }
      }
      const result = await waitFor(run, id, task, turn)
      return { success: true, agent, ...showAnswer(result), tokensUsed: result?.tokensUsed }
    }),

    restart_agent: kit.tool(async (args, turn) => {
      const { id, name, goal, role } = kit.requireAgent(args, 'Agent not found.')
      const message = textOf(args['message'])
      // Empty texts are passed over, so an agent without a message or goal is given its role, and
      // one without a role the fixed sentence. Unlike a blank task in run_agent, a blank message
      // is no error here.
      const task = message.trim() ? message : goal || role || 'Run your default task.'
      const run = message.trim()
        ? userMessages.messageAgent(id, message, originOf(turn))
        : agentManager.executeAgent(id, task, { source: 'direct', ...originOf(turn) })
      const result = await waitFor(run, id, task, turn)
      return { success: true, status: 'executed', ...showAnswer(result), agent: name }
    }),

    rename_agent: kit.tool((args) => {
      const { id } = kit.requireAgent(args)
      const name = nameOf(args['new_name'])
      if (!name.trim()) return { error: 'new_name is required.' }
      records.renameAgent(id, name)
      return { success: true, message: `Renamed to "${name}"` }
    }),

    set_agent_manager: kit.tool((args) => {
      const { id } = kit.requireAgent(args)
      const isManager = Boolean(args['is_manager'])
      if (!records.setAgentAsManager(id, isManager)) return { error: `Agent "${id}" not found.` }
      return { success: true, message: `Agent is ${isManager ? 'now a' : 'no longer a'} department manager.` }
    }),

    update_agent: kit.tool((args) => {
      const { id, orgId = DEFAULT_ORG_ID } = kit.requireAgent(args)
      // Names in the request are resolved by these two callbacks: another agent by id or name, and
      // a department within the organisation of the agent being changed, which need not be the one
      // on screen.
      const changes = readUpdateRequest(args, {
        findAgent: (reference) => kit.lookup.findByIdOrName(reference)?.id,
        ensureSection: (name) => orgBoard.findPlaceForNewAgent(name, orgId).sectionId,
      })
      const { budgetPerDay } = args
      // Here the user asks. Agents, which have a tool of their own for this, give each other no more to spend.
      if (isNumber(budgetPerDay) && budgetPerDay > 0) changes.budgetPerDay = budgetPerDay
      if (Object.keys(changes).length === 0) {
        return { error: 'No updates provided. Specify at least one field to change.' }
      }
      const changed = records.updateAgent(id, changes)
      const note = noteOnUpdate(changes, id, agentManager)
      // Fields were given, but none of them differed from what is stored. That counts as success,
      // unlike a request without any fields, which was turned away above.
      if (changed.length === 0) {
        return { success: true, message: `No changes needed — all values are already up to date.${note}` }
      }
      const agent = nameOf(args['name']) || nameOf(args['agent_name']) || id
      return { success: true, message: `Updated ${changed.join(', ')} for agent "${agent}".${note}`, changed }
    }),
  } satisfies ToolExecutors
}

/** No other tool shows what an agent has said in a run, so the chat would tell the user half of it. */
function showAnswer(result: AgentRunResult | null) {
  if (!result) return { status: STILL_AT_WORK }
  const { output: text } = requireAnswer(result)
  const output = cutText(text, SHOWN_OUTPUT)
  // Cut by the real length of the first part, so the two parts join without a gap or a repeat. A
  // text of 1,200 characters cut at 500 leaves 700 for output_continued, while one of 300 leaves
  // an empty rest, and the field is then missing altogether.
  const rest = text.slice(output.length)
  return { output, ...(rest && { output_continued: markCut(rest, MAX_CONTINUATION) }) }
}
