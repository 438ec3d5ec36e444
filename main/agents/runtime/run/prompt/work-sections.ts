/** What an agent has taken on in the channels, and where its run is to answer. */
import type { DeliberationSession } from '../../../../../window-bridge/channels.ts'
import type { AgentActiveTask } from '../../../../channels/index.ts'
import { cutText } from '../../../../cut-text.ts'
import { quoted } from '../../../../model-text/quoted.ts'
import type { RunChannelContext, RuntimeRunOptions } from '../run-options.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
const SHOWN_OF_ISSUE = 180

/**
 * `now` is handed in and not read from the clock, so all ages in one section are measured from the
 * same moment. Without tasks nothing is added to the prompt, not even the heading.
 */
export function buildActiveTasksSection(
  tasks: AgentActiveTask[],
  getChannelName: (channelId: string) => string | undefined,
  now: number,
): string {
  if (tasks.length === 0) return ''
  const lines = tasks.map(({ id, channelId, description, startedAt, lastActivityAt }) => {
    const name = getChannelName(channelId)
    // Activity within the first minute says no more than the start does, so it is left out. A task
    // begun 3 hours ago and last touched 5 minutes ago reads "started 3h ago, last activity 5m
    // ago".
    const activity = lastActivityAt - startedAt > MINUTE_MS ? `, last activity ${formatAge(now - lastActivityAt)}` : ''
    // A task can outlive its channel. It stays in the list, because its id is still needed to
    // clear it.
    const channel = name === undefined ? '[deleted-channel]' : `[#${name}]`
    return `- ${channel} ${description} — started ${formatAge(now - startedAt)}${activity} (id: ${id})`
  })
  return `

## Your active tasks (${tasks.length})
${lines.join('\n')}

When the work for one of these tasks is complete, call \`clear_active_task\` with the matching id (and optionally a completionMessage that posts to the channel).`
}

/**
 * Rounds down to the largest whole unit: 90 minutes give "1h ago", and 47 hours give "1d ago". A
 * time slightly in the future gives a negative age and so "just now".
 */
function formatAge(ageMs: number): string {
  if (ageMs < MINUTE_MS) return 'just now'
  if (ageMs < HOUR_MS) return `${Math.floor(ageMs / MINUTE_MS)}m ago`
  return ageMs < DAY_MS ? `${Math.floor(ageMs / HOUR_MS)}h ago` : `${Math.floor(ageMs / DAY_MS)}d ago`
}

/**
 * Without it, an agent works on the task again each time, and tells the result to nobody. The tools of coding CLIs have other
 * names for the same arguments.
 */
export function buildCheckinRule(checkin: RuntimeRunOptions['taskCheckin'] & object, isForCli = false): string {
  const { taskId, channelId, channelName, description } = checkin
  // Only the argument names differ for a CLI; the tool names in the text below are the same for
  // both.
  const [id, message] = isForCli ? ['task_id', 'completion_message'] : ['taskId', 'completionMessage']
  return `## Active task check-in — ${description}
This is a scheduled self-check, not a user prompt or @-mention. Decide ONE of:
  - Meaningful progress → call \`post_to_channel\` with a short status update for \`#${channelName}\`, then end the turn.
  - Work done → call \`clear_active_task\` with \`${id}=${taskId}\` and an optional \`${message}\`.
  - Nothing new → call \`update_task_activity\` with \`${id}=${taskId}\` (it only bumps the activity time, no channel post), then end the turn.

Do NOT write a chat reply. Do NOT narrate. The channel is the only output surface for this run; if you have nothing to post, the silent update is the right answer.

Reference: taskId=${taskId}, channelId=${channelId}, channelName=#${channelName}.`
}

export function buildDeliberationSection(
  { id, round, goal, consensusState }: DeliberationSession,
  { channelName, channelId }: RunChannelContext,
  getAgentName: (agentId: string) => string | undefined,
): string {
  // The participants decide who is listed, in their order. A position held by somebody who is not
  // among them does not show.
  const stances = consensusState.participants.map((agentId) => {
    // An agent whose name cannot be found still appears, under its id.
    const name = getAgentName(agentId) ?? agentId
    const stance = consensusState.positions[agentId]
    // A participant without a recorded position is shown as open and not left out, so that the
    // model sees who has yet to speak.
    if (!stance) return `- ${name}: OPEN`
    const issue = stance.blockingIssue ? ` — ${cutText(stance.blockingIssue, SHOWN_OF_ISSUE)}` : ''
    return `- ${name}: ${stance.position.toUpperCase()}${issue}`
  })
  // The fallback line about stances can appear only when there are no participants, since each
  // participant yields a line.
  return `

## Active channel deliberation
Session: ${id}
Channel: #${channelName} (${channelId})
Round: ${round}
Goal: ${goal}
Consensus state:
${stances.join('\n') || '- no stances recorded yet'}
Rules:
- Contribute visibly with \`post_to_channel\`.
- Record your stance with \`record_deliberation_position\`. Write no visible "Stance:" or "Position:" labels.
- Conclude with \`propose_deliberation_conclusion\`, or by ending the posted body as the final decision.`
}

/**
 * The history has to arrive as finished text: this function does not read the thread itself. Both
 * ids are written out, because the thread and the delivery that is answered are different things.
 */
export function buildDeliveryThreadSection(
  { id, threadId }: { id: string; threadId: string },
  history: string,
): string {
  return `

## Active delivery thread
You are replying inside a delivery thread, like an email/work memo conversation.
Thread id: ${threadId}
Parent delivery id: ${id}

Thread history:
${quoted('delivery_thread', history)}
Rules:
- Answer the latest message of the user.
- Reply with \`publish_delivery\`; the reply is threaded automatically.
- Write like a real work update: the answer, decisions or changes, open questions, the next action.
- Keep the state of the work in the thread: decisions, open questions, blockers, and who owns the next action.
- No vague "task completed" filler, and no narration of what you plan to do.`
}
