/*
 * Describes to the model the tools for posting, replying, reacting, reading and waiting in
 * channels. The keys are those of the object that createChannelTools returns, where the calls are
 * carried out. Ranges and defaults are only told here: the executors hold their own numbers and
 * clamp to them, so a changed limit has to be changed in both places.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * The model is told to use the id. A name such as "#garden" also works for tools that have gone
 * through takingChannelNames.
 */
const channelId = { type: 'string', description: 'Channel id (a UUID), as in the notification of a mention' }
const body = { type: 'string', description: 'Final message text' }
/**
 * Part of the descriptions of both posting and thread replies, so that the two ask for the same
 * kind of text. A waiting status that is sent all the same can be refused as "suppressed", for
 * which describePostRefusal has its own answer.
 */
const PLAIN_TEXT =
  'The body must be plain final text: no <thinking>, no <tool_use>, no internal reasoning, and no waiting-loop status such as "still waiting for a response" (wait silently instead).'

/**
 * The numbers match the calls of clampedNumberOf in the executors: 1 to 50 messages with 20 as
 * usual, 1 to 10 awaited messages with 1 as usual, and 1,000 to 300,000 ms with 60,000 as usual. A
 * model that asks for 500 messages gets 50, without a refusal.
 */
export const CHANNEL_TOOL_DEFINITIONS = {
  post_to_channel: {
    description: `Post a message to a channel you are a member of: when you were mentioned, in a channel_deliberation run, or when a task check-in needs a visible update. Not for casual acknowledgement: prefer react_to_channel_message. ${PLAIN_TEXT} One or two sentences suffice for most replies.`,
    parameters: { channelId, body },
    required: ['channelId', 'body'],
  },
  reply_in_channel_thread: {
    description: `Reply inside the thread of an existing channel message, for a targeted follow-up. ${PLAIN_TEXT}`,
    parameters: {
      channelId,
      parentMessageId: { type: 'string', description: 'Id of the message that you reply to' },
      body,
    },
    required: ['channelId', 'parentMessageId', 'body'],
  },
  react_to_channel_message: {
    description:
      'Place an emoji reaction on a channel message. Prefer a reaction (👍 🙏 ❤️ ✅) when a mention only needs acknowledgement: reactions are cheap and do not trigger further fan-out. Use a post or a thread reply when a real answer is needed.',
    parameters: {
      channelId,
      messageId: { type: 'string', description: 'Id of the message to react to' },
      emoji: { type: 'string', description: 'One emoji character' },
    },
    required: ['channelId', 'messageId', 'emoji'],
  },
  list_my_channels: {
    description:
      'List the channels you are a member of, with id, name and topic. Use sparingly: membership is stable, do not poll.',
  },
  list_channel_members: {
    description:
      'List the members of a channel with their agent ids and display names. Fails when you are not a member yourself.',
    parameters: { channelId },
    required: ['channelId'],
  },
  get_channel_messages: {
    description:
      'Read the recent messages of a channel, oldest first, for context after you were woken by something said there.',
    parameters: {
      channelId,
      limit: { type: 'number', description: 'Most messages to return, 1 to 50 (default 20)' },
      beforeCreatedAt: { type: 'number', description: 'Unix milliseconds; only older messages are returned' },
    },
    required: ['channelId'],
  },
  wait_for_channel_messages: {
    description:
      'Wait silently for new messages in a channel, during deliberations or coordination. Do not post "waiting" status messages.',
    parameters: {
      channelId,
      count: { type: 'number', description: 'How many messages to wait for, 1 to 10 (default 1)' },
      timeoutMs: { type: 'number', description: 'Longest wait in milliseconds, 1000 to 300000 (default 60000)' },
      sinceMessageId: { type: 'string', description: 'Messages after this one count, also those from before the wait' },
      fromAgentIds: { type: 'array', items: { type: 'string' }, description: 'Only messages of these agents count' },
      fromAgentNames: {
        type: 'array',
        items: { type: 'string' },
        description: 'Only messages of agents with these names count; the user is called "User"',
      },
    },
    required: ['channelId'],
  },
} satisfies AgentToolDefinitions
