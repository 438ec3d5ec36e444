/** An agent talks in the channels, and listens there. It is answered in plain texts, which say what to do next. */
import { DEFAULT_ORG_ID, USER_MEMBER_ID } from '../../../../window-bridge/channels.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isText, listOf } from '../../../../window-bridge/shapes.ts'
import {
  type AgentChannelPosting,
  type AwaitedMessage,
  type ChannelDeliberationEngine,
  type ChannelPostRefusal,
  type ChannelStore,
  type ChannelWaitStore,
  isAgentInChannel,
} from '../../../channels/index.ts'
import { textOf } from '../../../engine/tools/argument-values.ts'
import { withoutMessageHeads } from '../../../model-text/quoted.ts'
import { toolRefusal } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import { parseStanceLine, type Stance } from '../../runtime/stance-line.ts'
import type { AgentToolExecutor, AgentToolExecutors } from '../agent-tool-executor.ts'
import { clampedNumberOf } from './clamped-number.ts'

/**
 * Used by the membership check and by both descriptions of refusals, so that the agent reads the
 * same words whichever tool it tried.
 */
const NOT_A_MEMBER = 'You are not a member of that channel.'
/**
 * The line break at the start, with the one from joining the lines, leaves an empty line between
 * the messages and this reminder.
 */
const ANSWER_THERE = '\nWhoever asked you in this channel reads only what you post there with post_to_channel.'
const isTextList = listOf(isText)

export type ChannelToolDependencies = {
  channelStore: ChannelStore
  channelWaitStore: Pick<ChannelWaitStore, 'register'>
  agentChannelPosting: Pick<AgentChannelPosting, 'postFromAgent' | 'reactFromAgent'>
  channelDeliberationEngine: Pick<ChannelDeliberationEngine, 'recordPositionFromAgent' | 'isUnderWay'>
}

/**
 * Posting, replying and reacting go without asMember, because agentChannelPosting reports
 * "not_member" itself. The tools that list members, read messages or wait ask the stores directly,
 * so the check has to stand before them.
 */
export function createChannelTools(dependencies: ChannelToolDependencies) {
  const { channelStore, channelWaitStore, agentChannelPosting, channelDeliberationEngine } = dependencies

  /** For what only members may see. */
  const asMember =
    (execute: AgentToolExecutor): AgentToolExecutor =>
    (params, setting) => {
      // The agent is taken from the setting, never from the params. Membership is checked anew at
      // each call, before the wrapped tool touches a store.
      const { id } = setting.parts.agent.config
      return isAgentInChannel(channelStore, textOf(params['channelId']), id)
        ? execute(params, setting)
        : toolRefusal(NOT_A_MEMBER)
    }

  /** What was posted stands whether or not the stance is recorded. */
  const recordStance = (
    sessionId: string,
    { position, blockingIssue }: Stance,
    messageId: string | null,
    { parts }: ToolSetting,
  ) => {
    // A body without a stance line has nothing to record.
    if (!position) return
    const { id, name } = parts.agent.config
    try {
      const stance = { agentId: id, position, blockingIssue, messageId }
      channelDeliberationEngine.recordPositionFromAgent({ sessionId, ...stance })
    } catch (error) {
      // Only logged: if the error went on, the agent would hear of a failure although its message
      // is already visible, and might post it again.
      parts.services.log(`[${name}] stance not recorded: ${errorMessage(error)}`)
    }
  }

  return {
    post_to_channel(params, setting) {
      const { run, parts } = setting
      const channelId = textOf(params['channelId'])
      const { channelContext } = run
      // A session counts only when the post goes to the very channel that the run was started
      // from. Elsewhere a line such as "Position: support" is ordinary text and stays in the
      // message.
      const sessionId = channelContext?.channelId === channelId ? channelContext.deliberationSessionId : undefined
      const text = textOf(params['body'])
      // "Too dear.\nPosition: block - no money" yields the body "Too dear.", the position "block"
      // and the issue "no money".
      const stance = sessionId ? parseStanceLine(text) : { body: text, position: null, blockingIssue: null }
      const body = stance.body.trim()
      // This has to come before posting, where an empty body is refused as invalid. The stance is
      // recorded with null, since there is no message to point to.
      if (sessionId && stance.position && !body) {
        recordStance(sessionId, stance, null, setting)
        return 'Recorded the deliberation stance internally. No visible channel message was posted because the body only contained a stance line. End your turn.'
      }
      // Posted before the stance is recorded, because the record takes the id of the message, and
      // a refused post should leave no stance behind.
      const posted = agentChannelPosting.postFromAgent(parts.agent.config.id, channelId, body)
      if (!posted.ok) {
        const refusal = describePostRefusal(posted, { noun: 'post', failure: 'Channel post failed' })
        // The tool for thread replies uses the same description without this addition.
        return toolRefusal(posted.reason === 'rate_limited' ? `${refusal} End your turn now.` : refusal)
      }
      const { id } = posted.message
      if (sessionId) recordStance(sessionId, stance, id, setting)
      // Without the positions of all, a deliberation goes on until its turns are used up.
      const isPositionOpen = sessionId && !stance.position && channelDeliberationEngine.isUnderWay(sessionId)
      if (sessionId) run.contributions.add('post')
      // Counts when the body held a stance, and also when the deliberation is no longer under way,
      // as no position is asked for then. A run with "post" alone still has its position open.
      if (sessionId && !isPositionOpen) run.contributions.add('position')
      const next = isPositionOpen ? 'If you have not done so yet, call record_deliberation_position now. ' : ''
      return `Posted to channel (messageId: ${id}). The message is now visible to all channel members. ${next}DO NOT produce any additional text output — end your turn.`
    },

    reply_in_channel_thread({ channelId, parentMessageId, body }, { parts }) {
      // post_to_channel calls postFromAgent without a parent for an ordinary post, so a reply that
      // names none is refused here before it gets that far.
      if (!textOf(parentMessageId).trim()) return toolRefusal('Invalid reply: empty parentMessageId')
      // As a tuple, the three values can be spread into the positional parameters of
      // postFromAgent: channel, body, parent.
      const place = [textOf(channelId), textOf(body), textOf(parentMessageId)] as const
      const posted = agentChannelPosting.postFromAgent(parts.agent.config.id, ...place)
      if (!posted.ok) {
        return toolRefusal(describePostRefusal(posted, { noun: 'reply', failure: 'Thread reply failed' }))
      }
      return `Replied in thread (messageId: ${posted.message.id}). DO NOT produce any additional text output — end your turn.`
    },

    react_to_channel_message({ channelId, messageId, emoji }, { parts }) {
      const reaction = [textOf(channelId), textOf(messageId), textOf(emoji)] as const
      const result = agentChannelPosting.reactFromAgent(parts.agent.config.id, ...reaction)
      if (!result.ok) return toolRefusal(describeReactionRefusal(result))
      // The emoji is read from the result: for " 👍 " with spaces around it the answer names "👍".
      return `Reaction ${result.reaction.emoji} placed on channel message. DO NOT produce any additional text output — end your turn.`
    },

    list_my_channels: orTell('Failed to list channels', (_params, { parts }) => {
      // With "||" an empty orgId also falls back to the default, which "??" would let through.
      const { id, orgId } = parts.agent.config
      const lines = channelStore
        .listChannelsForAgent(id, orgId || DEFAULT_ORG_ID)
        .map((channel) => `- ${channel.name} (id: ${channel.id})${channel.topic ? ` — ${channel.topic}` : ''}`)
      return lines.join('\n') || '(no channels)'
    }),

    list_channel_members: asMember(
      orTell('Failed to list members', (params, setting) => {
        // Built once for each call, so that all names of one answer come from the same list of
        // agents.
        const nameOf = createNameLookup(setting)
        const lines = channelStore
          .listChannelMembers(textOf(params['channelId']))
          .map(({ agentId }) => (agentId === USER_MEMBER_ID ? '- User' : `- ${nameOf(agentId)} (id: ${agentId})`))
        return lines.join('\n') || '(no members)'
      }),
    ),

    get_channel_messages: asMember(
      orTell('Failed to get messages', (params, setting) => {
        const beforeCreatedAt = params['beforeCreatedAt']
        // Newest first, so that the limit keeps the latest messages; they are turned round below.
        // Of 30 messages with a limit of 20, the 11th to the 30th are read, and the 11th is shown
        // first. A beforeCreatedAt that is not a number is left out.
        const newest = channelStore.listMessages(textOf(params['channelId']), {
          limit: clampedNumberOf(params['limit'], { usual: 20, min: 1, max: 50 }),
          newestFirst: true,
          ...(typeof beforeCreatedAt === 'number' && { beforeCreatedAt }),
        })
        const describe = createMessageLines(setting)
        // A body may contain lines that look like the head of another message. They are changed on
        // the way out, for instance with "> " before them, so that nobody can put words into the
        // mouth of another.
        const lines = newest.reverse().map((message) => `${describe(message)}: ${withoutMessageHeads(message.body)}`)
        return lines.join('\n') || '(no messages)'
      }),
    ),

    wait_for_channel_messages: asMember(
      orTell('Failed to wait for channel messages', async (params, setting) => {
        const { run, parts } = setting
        const timeoutMs = clampedNumberOf(params['timeoutMs'], { usual: 60_000, min: 1_000, max: 300_000 })
        // A text or list that was not given arrives as an empty one. The agent's own messages are
        // excluded, or it could wake itself with what it has just posted. Names are compared in
        // small letters.
        const predicate = {
          channelId: textOf(params['channelId']),
          count: clampedNumberOf(params['count'], { usual: 1, min: 1, max: 10 }),
          sinceMessageId: textOf(params['sinceMessageId']),
          fromAgentIds: wordsOf(params['fromAgentIds']),
          fromAgentNamesLower: wordsOf(params['fromAgentNames']).map((name) => name.toLowerCase()),
          excludeAuthorId: parts.agent.config.id,
        }
        // Waiting should not use up the time of the run, so the wait is announced here and ended
        // in "finally", whether the promise is fulfilled or rejected. The signal of the run lets
        // the wait end early when the run is stopped.
        const endWait = parts.agent.hooks.beginWait()
        const result = await channelWaitStore.register(predicate, timeoutMs, run.signal).finally(endWait)
        // A wait that ran out may still have caught some messages. If three were wanted and one
        // came, it is shown under "Timed out with 1 partial match(es):"; only with none at all is
        // the short answer given.
        const messages = result.ok ? result.messages : result.matched
        if (messages.length === 0) return `Timed out after ${timeoutMs}ms with no matching channel messages.`
        const describe = createMessageLines(setting)
        return [
          result.ok
            ? `Received ${messages.length} channel message(s):`
            : `Timed out with ${messages.length} partial match(es):`,
          ...messages.map((message) => `${describe(message)} [${message.id}]: ${withoutMessageHeads(message.body)}`),
          // Its last words are taken for an echo of what it has posted before.
          ...(run.channelContext?.channelId === predicate.channelId ? [ANSWER_THERE] : []),
        ].join('\n')
      }),
    ),
  } satisfies AgentToolExecutors
}

/** A failure is a text as well, for the agent to decide on. */
function orTell(failure: string, execute: AgentToolExecutor): AgentToolExecutor {
  // The "await" inside the try block is needed: if the promise were returned as it is, a later
  // rejection would pass by the catch and reach the caller as an error.
  return async (params, setting) => {
    try {
      return await execute(params, setting)
    } catch (error) {
      return toolRefusal(`${failure}: ${errorMessage(error)}`)
    }
  }
}

// ---- who has written what

function createNameLookup({ parts }: ToolSetting): (agentId: string) => string {
  // An agent that is no longer listed, but still a member or an author, appears under its id.
  const names = new Map(parts.agent.hooks.listAllAgents().map(({ id, name }) => [id, name]))
  return (agentId) => names.get(agentId) ?? agentId
}

/**
 * Just the fields that both stored and awaited messages have, so that one description serves
 * reading and waiting.
 */
type Message = Pick<AwaitedMessage, 'authorKind' | 'authorId' | 'createdAt' | 'parentMessageId'>

/** All but the text. */
function createMessageLines(setting: ToolSetting): (message: Message) => string {
  const nameOf = createNameLookup(setting)
  return ({ authorKind, authorId, createdAt, parentMessageId }) => {
    // The kind of the author decides, so the user is never looked up among the agents.
    const author = authorKind === 'user' ? 'User' : nameOf(authorId)
    const thread = parentMessageId ? ` (thread reply to ${parentMessageId})` : ''
    // Gives, for example, "[2026-01-01T00:00:00.000Z] Ann (thread reply to m1)". A time outside
    // the range of dates makes toISOString throw, which orTell turns into a refusal for the whole
    // call.
    return `[${new Date(createdAt).toISOString()}] ${author}${thread}`
  }
}

/**
 * A value that is not a list of texts counts as an empty list and is not refused. Blank words are
 * dropped: [" USER ", " "] becomes ["USER"].
 */
function wordsOf(value: unknown): string[] {
  return isTextList(value) ? value.map((word) => word.trim()).filter(Boolean) : []
}

// ---- why something was not posted

function describePostRefusal(
  { reason, detail = reason, limit, retryAfterMs = 0 }: ChannelPostRefusal,
  { noun, failure }: { noun: string; failure: string },
): string {
  // Without a detail the reason itself takes its place, so that no answer ends in "undefined". The
  // noun and the failure let posts and thread replies share these texts.
  switch (reason) {
    case 'not_member':
      return `${NOT_A_MEMBER} Do nothing.`
    case 'rate_limited':
      // Rounded up, so that an agent that waits as told is not too early: 1,500 ms become 2
      // seconds.
      return `Channel rate limit reached (${limit} posts/min). Pause for ~${Math.ceil(retryAfterMs / 1000)}s before posting again.`
    case 'talk_ended':
      // The detail goes out as it is, without a prefix, since it already is the whole answer.
      return detail
    case 'suppressed':
      return 'Internal wait/status update suppressed. If you have no substantive update, end your turn silently; during task check-ins use update_task_activity instead of posting.'
    case 'invalid':
      return `Invalid ${noun}: ${detail}`
    default:
      return `${failure}: ${detail}`
  }
}

/**
 * Kept apart from the posts, as reactions have their own limit text and can meet a missing
 * message. Reasons without a case here, such as "talk_ended", end in the general text with their
 * detail or, failing that, the bare reason.
 */
function describeReactionRefusal({ reason, detail = reason, limit, retryAfterMs = 0 }: ChannelPostRefusal): string {
  switch (reason) {
    case 'not_member':
      return `${NOT_A_MEMBER} Do nothing.`
    case 'message_missing':
      return 'That message is not in this channel or no longer exists.'
    case 'rate_limited':
      return `Channel reaction rate limit reached (${limit}/min). Pause for ~${Math.ceil(retryAfterMs / 1000)}s.`
    case 'invalid':
      return `Invalid reaction: ${detail}`
    default:
      return `Reaction failed: ${detail}`
  }
}
