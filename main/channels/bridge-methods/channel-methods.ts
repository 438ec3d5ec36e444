/*
 * Answers the calls with which agents post, reply, react, list channels and members, read messages
 * and wait for new ones. Lists and messages are read from the channel store, while posts and
 * reactions go to the posting object, which decides whether they are accepted. Failures come in
 * two shapes: posting, reacting and waiting answer with `error` alone, whereas listing and reading
 * use `refuse`, which adds `ok: false` and in some cases a reason. A caller may depend on either
 * shape, so a method should keep its own.
 */
import { type ChannelMessage, DEFAULT_ORG_ID, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { MAIN_CHAT_MCP_IDENTITY } from '../../cli/mcp-config.ts'
import { type BridgeAnswer, bridgeMethod, type Parameters, refuse } from '../../local-bridge/bridge-method.ts'
import { isAgentInChannel } from '../agent-membership.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { ChannelWaitStore } from '../dispatch/channel-waits.ts'
import type { GetAgentName } from '../dispatch/mentions.ts'
import type { AgentChannelPosting, ChannelPostResult } from '../posting/agent-channel-posting.ts'

/** In a coding CLI. It reads for the user, who is in every channel, and posts nowhere. */
const MAIN_CHAT = MAIN_CHAT_MCP_IDENTITY.agentId

/**
 * Exported so that the task and deliberation methods refuse a stranger in the same words.
 */
export const NOT_A_MEMBER = 'You are not a member of that channel.'

export type ChannelMethodDependencies = {
  channelStore: ChannelStore
  channelWaitStore: ChannelWaitStore
  agentChannelPosting: AgentChannelPosting
  /**
   * Undefined for an agent that is not known. One without `orgId` counts as part of the default
   * organisation.
   */
  getAgentConfig: (agentId: string) => { orgId?: string } | undefined
  /** The organisation in which the user has asked. */
  getActiveOrgId: () => string | null
  getAgentName: GetAgentName
}

export function createChannelMethods(dependencies: ChannelMethodDependencies) {
  const { channelStore, channelWaitStore, agentChannelPosting, getAgentConfig, getAgentName } = dependencies
  // Falls back to the id, so that a message or member whose agent has no known name can still be
  // told from the others.
  const nameOf = (agentId: string) => (agentId === USER_MEMBER_ID ? 'User' : (getAgentName(agentId) ?? agentId))
  // Drops `editedAt` and keeps the rest. `createdAt` stays beside the readable time, because an
  // agent needs the number for `before_created_at`.
  const describeMessage = ({ editedAt: _, ...message }: ChannelMessage) => ({
    ...message,
    time: new Date(message.createdAt).toISOString(), // models miscalculate the day from milliseconds
    authorName: message.authorKind === 'user' ? 'User' : nameOf(message.authorId),
  })

  /** For what only members may see. */
  const asMember = (run: (channelId: string, params: Parameters) => BridgeAnswer) =>
    bridgeMethod((params) => {
      const [agentId, channelId] = [params.text('agent_id'), params.text('channel_id')]
      if (!agentId || !channelId) return refuse('agent_id and channel_id are required.')
      // Null from `refuseStranger` means that the agent may read, and only then does `run` get its
      // turn.
      return refuseStranger(channelStore, channelId, agentId) ?? run(channelId, params)
    })

  return {
    agent_post_to_channel: bridgeMethod((params) => {
      const [agentId, channelId, body] = [params.text('agent_id'), params.text('channel_id'), params.text('body')]
      if (!agentId || !channelId || !body) return onlyError('agent_id, channel_id, and body are required.')
      // Membership is not checked here: the posting object does that itself and reports it as a
      // reason, which arrives as "post_to_channel failed: not_member".
      return describePost('post_to_channel', agentChannelPosting.postFromAgent(agentId, channelId, body))
    }, onlyError),

    agent_reply_in_channel_thread: bridgeMethod((params) => {
      const [agentId, channelId, body] = [params.text('agent_id'), params.text('channel_id'), params.text('body')]
      const parentId = params.text('parent_message_id')
      if (!agentId || !channelId || !parentId || !body) {
        return onlyError('agent_id, channel_id, parent_message_id, and body are required.')
      }
      // The parent as fourth argument is all that sets a reply apart from a post.
      const result = agentChannelPosting.postFromAgent(agentId, channelId, body, parentId)
      return describePost('reply_in_channel_thread', result)
    }, onlyError),

    agent_react_to_channel_message: bridgeMethod((params) => {
      const [agentId, channelId, emoji] = [params.text('agent_id'), params.text('channel_id'), params.text('emoji')]
      const messageId = params.text('message_id')
      if (!agentId || !channelId || !messageId || !emoji) {
        return onlyError('agent_id, channel_id, message_id, and emoji are required.')
      }
      const result = agentChannelPosting.reactFromAgent(agentId, channelId, messageId, emoji)
      if (result.ok) return { ok: true, reaction_id: result.reaction.id }
      return onlyError(`react_to_channel_message failed: ${result.reason}`)
    }, onlyError),

    agent_list_my_channels: bridgeMethod((params) => {
      const agentId = params.text('agent_id')
      if (!agentId) return refuse('agent_id is required.')
      const config = getAgentConfig(agentId)
      // The main chat may come without a configuration; any other id without one is an unknown
      // agent.
      if (!config && agentId !== MAIN_CHAT) return refuse(`Agent "${agentId}" not found.`)
      // An agent gets the channels of its own organisation, the main chat those of the one in
      // which the user has asked. With `||`, an empty organisation id falls back to the default as
      // well.
      const channels = config
        ? channelStore.listChannelsForAgent(agentId, config.orgId || DEFAULT_ORG_ID)
        : channelStore.listChannels(dependencies.getActiveOrgId())
      // Picks four fields, so that what else the store keeps about a channel does not reach the
      // agent.
      return { ok: true, channels: channels.map(({ id, name, topic, icon }) => ({ id, name, topic, icon })) }
    }),

    agent_list_channel_members: asMember((channelId) => {
      const members = channelStore.listChannelMembers(channelId).map(({ agentId }) => ({
        agent_id: agentId,
        name: nameOf(agentId),
        is_user: agentId === USER_MEMBER_ID,
      }))
      return { ok: true, members }
    }),

    agent_get_channel_messages: asMember((channelId, params) => {
      // For paging backwards: the `createdAt` of the oldest message of one answer asks for those
      // before it.
      const beforeCreatedAt = params.number('before_created_at')
      // Asks for the newest first, so that the limit cuts off old messages and not recent ones. Of
      // 30 messages with the default of 20, the store gives 30 down to 11, and the agent reads 11
      // up to 30.
      const newest = channelStore.listMessages(channelId, {
        limit: params.wholeNumber('limit', 1, 50) ?? 20,
        newestFirst: true,
        ...(beforeCreatedAt !== undefined && { beforeCreatedAt }),
      })
      // `reverse` works in place: after this line `newest` runs from old to new.
      return { ok: true, messages: newest.reverse().map(describeMessage) }
    }),

    agent_wait_for_channel_messages: bridgeMethod((params) => {
      const [agentId, channelId] = [params.text('agent_id'), params.text('channel_id')]
      if (!agentId) return onlyError('agent_id is required.')
      if (!channelId) return onlyError('channel_id is required.')
      // Checked here and not through `asMember`, because this method answers failures with the
      // error alone. It also makes no exception for the main chat.
      if (!channelStore.getChannel(channelId)) return onlyError(`Channel "${channelId}" not found.`)
      if (!isAgentInChannel(channelStore, channelId, agentId)) return onlyError(NOT_A_MEMBER)
      // The caller is excluded as author, otherwise its own post would end its wait. Names are
      // lowered here to fit `fromAgentNamesLower`, so 'BOB' finds Bob. Without a count, one
      // message is enough.
      const predicate = {
        channelId,
        count: params.wholeNumber('count', 1, 100) ?? 1,
        sinceMessageId: params.text('since_message_id'),
        fromAgentIds: params.texts('from_agent_ids'),
        fromAgentNamesLower: params.texts('from_agent_names').map((name) => name.toLowerCase()),
        excludeAuthorId: agentId,
      }
      // Seconds become milliseconds: the default of 300 is 300,000, the longest wait of 1800 is
      // 1,800,000. The call stays open until the registered wait settles.
      return channelWaitStore.register(predicate, (params.wholeNumber('timeout_sec', 1, 1800) ?? 300) * 1000)
    }, onlyError),
  }
}

/** Null for a member. */
function refuseStranger(channelStore: ChannelStore, channelId: string, agentId: string): BridgeAnswer | null {
  // Comes before the question of membership, since a channel that does not exist has no members
  // and would be reported as one the agent has not joined.
  if (!channelStore.getChannel(channelId)) return refuse(`Channel "${channelId}" not found.`, 'channel_not_found')
  // The exception for the main chat holds for reading only; posts do not pass through here.
  const mayRead = agentId === MAIN_CHAT || isAgentInChannel(channelStore, channelId, agentId)
  return mayRead ? null : refuse(NOT_A_MEMBER, 'not_a_member')
}

/**
 * `name` is the tool as the agent knows it and goes in front of the reason.
 */
function describePost(name: string, result: ChannelPostResult): BridgeAnswer {
  if (result.ok) return { ok: true, message_id: result.message.id }
  // Reads as a success, but without `message_id`: there is no message that could be answered or
  // reacted to.
  if (result.reason === 'suppressed') return { ok: true, suppressed: true, detail: result.detail }
  // For an ended talk the detail is the whole error, without the name in front. The `!` relies on
  // that result bringing a detail; the other reasons need none.
  return onlyError(result.reason === 'talk_ended' ? result.detail! : `${name} failed: ${result.reason}`)
}

function onlyError(error: string): BridgeAnswer {
  return { error }
}
