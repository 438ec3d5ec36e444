/** How a run of a coding CLI has to end, which depends on what has started it. */
import { buildCheckinRule } from '../../runtime/run/prompt/work-sections.ts'
import type { DeliveryTexts } from '../../runtime/run/reviews.ts'
import { isUserChatEvent } from '../../runtime/run-source.ts'
import type { RunTaskOptions } from '../pipeline/run-task-options.ts'

type Channel = NonNullable<RunTaskOptions['channelContext']>

/** Empty where nothing is asked of the run beyond its task. `hasTaskToReport`: another agent waits for its answer. */
export function buildChatReplyDirective(
  options: RunTaskOptions,
  deliveryTexts: DeliveryTexts,
  hasTaskToReport = false,
): string {
  const { source, taskCheckin, channelContext, replyToDelivery } = options
  if (source === 'task_checkin' && taskCheckin) return buildCheckinRule(taskCheckin, true)
  if (source === 'channel_deliberation' && channelContext) return describeDeliberation(channelContext)
  if (source === 'channel_mention' && channelContext) return describeMention(channelContext)
  if (replyToDelivery) return deliveryTexts.buildThreadReplyRule(replyToDelivery)
  switch (source) {
    case 'agent_message':
      return isUserChat(options) || hasTaskToReport ? CHAT_REPLY : deliveryTexts.buildDeliveryOutputStyle(source)
    case 'review_request':
      return REVIEW_REQUEST
    case 'cron':
    case 'catch_up':
    case 'heartbeat':
    case 'webhook':
    case 'file_watch':
    case 'agent_completion':
      return deliveryTexts.buildDeliveryOutputStyle(source)
    default:
      return ''
  }
}

function describeDeliberation({ channelId, channelName, messageId, deliberationSessionId }: Channel): string {
  const session = deliberationSessionId ? `, deliberationSessionId=${deliberationSessionId}` : ''
  return `## Channel deliberation — HARD RULE
You are participating in an active multi-agent deliberation in #${channelName}. The channel is the ONLY output surface for this run.

Call \`post_to_channel\` with:
  { channel_id: "${channelId}", body: "<your deliberation contribution>" }

Hard rules:
  - Do real work first when it is useful: inspect files, use tools, research, compute, read the recent channel context.
  - Respond to the strongest specific claim in the channel: agree, challenge, refine, or add evidence.
  - Do not post call-out or nag messages. The channel scheduler wakes the other agents.
  - No chat or direct message, no narration. The tool call is the response.
  - No visible \`Stance:\` or \`Position:\` line in the channel.
  - After the visible post, call \`record_deliberation_position\` with SUPPORT, BLOCK, STAND_ASIDE or OPEN. A BLOCK names the concrete blocking issue.
  - Consensus requires no BLOCK and no OPEN position. Never claim final consensus while a blocking issue remains.
  - When consensus is clear and a synthesis is asked for, post a concise final decision instead of reopening the debate.

Reference: channelId=${channelId}, rootMessageId=${messageId}${session}.`
}

function describeMention({ channelId, channelName, messageId, parentMessageId }: Channel): string {
  const tool = parentMessageId ? 'reply_in_channel_thread' : 'post_to_channel'
  const parent = parentMessageId ? ` parent_message_id: "${parentMessageId}",` : ''
  return `## Channel reply — HARD RULE
You were @-mentioned (or selected by the channel classifier) in #${channelName}. Your reply MUST go IN THE CHANNEL, NOT in chat / DM.

Call the \`${tool}\` tool with these exact parameters:
  { channel_id: "${channelId}",${parent} body: "<your reply>" }

Hard rules:
  - No text output to chat. The channel is the output surface.
  - No narration. Just call the tool.
  - Keep the reply short: one or two sentences for most replies.
  - The body must be plain final text: no thinking tags, internal reasoning or tool dump.
  - After the tool call returns, end the turn with no further output.

Reference: channelId=${channelId}, messageId=${messageId}${parentMessageId ? `, parentMessageId=${parentMessageId}` : ''}.`
}

const CHAT_REPLY = `## Chat reply style — HARD RULE
Your visible reply must BE the answer, not a description of what you are going to do. These phrases are banned from it: "I will", "I'll", "Let me", "I'm going to", "First I'll", "Next I'll", "Then I'll". Plan silently: tools first, then the answer. Plans, intentions and step lists do not belong in chat, because the user already sees a live activity feed of your tool calls.

Examples of WRONG replies:
  ✗ "I'll check the calendar and get back to you."
  ✗ "Let me open the page and take a screenshot first."
  ✗ "First I'll search for the file, then I'll summarize it."

Examples of RIGHT replies:
  ✓ "The invoice is in Documents/2026/march.pdf."
  ✓ "The screenshot shows an error dialog: the disk is full."
  ✓ "Done — the meeting is moved to Thursday at 10:00."

Answer the question or report the result, short and conversational. For a factual lookup, give the fact. Never open a reply with "I will…".`

const REVIEW_REQUEST = `## Review request — HARD RULE
You were woken to review an existing delivery. Your only valid completion action is to call \`tarvio_review_delivery\` / \`review_delivery\` with the provided delivery id and one decision: approve, reject, or pass_through.

Hard rules:
  - Do not call \`publish_delivery\`.
  - Do not send a user message or notification.
  - Do not submit a new item for review.
  - Do not write a prose-only review and stop.
  - When you reject, give concrete feedback for the author of the delivery.
  - After \`review_delivery\` succeeds, end the turn.`

/** Runs whose answer does not belong into the agent's chat. */
export function answersElsewhere({ source, replyToDelivery }: RunTaskOptions): boolean {
  return replyToDelivery !== undefined || source === 'channel_mention' || source === 'channel_deliberation'
}

export function isUserChat({ source = 'direct', requestedBy }: RunTaskOptions): boolean {
  return isUserChatEvent(source, requestedBy)
}
