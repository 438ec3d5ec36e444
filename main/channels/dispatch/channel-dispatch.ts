/**
 * Hands every message of a channel on, right after it was stored: to all who follow the channel, to its deliberation and to
 * the members that it mentions. Nothing is decided here.
 */
import { type ChannelMessage, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { AgentEventBus } from '../events/agent-event-bus.ts'
import { extractMentionHandles, type GetAgentName, joinMentionedNames, resolveMentionedAgentIds } from './mentions.ts'

type Dependencies = {
  channelStore: Pick<ChannelStore, 'getChannel' | 'listChannelMembers'>
  getAgentEventBus: () => Pick<AgentEventBus, 'emitEvent' | 'emitEphemeral'>
  getAgentName: GetAgentName
  channelDeliberationEngine: {
    handleMessage(message: ChannelMessage, context: { authorDisplayName: string }): void
  }
  log: (message: string) => void
}

export class ChannelDispatch {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** All have heard of the message when it returns, so the order of these steps is also the order in which they act. */
  dispatchChannelMessage(message: ChannelMessage): void {
    const { getAgentEventBus, channelDeliberationEngine, getAgentName, log } = this.#dependencies
    const { channelId, authorKind, authorId, parentMessageId, body } = message
    const bus = getAgentEventBus()
    const senderId = authorKind === 'user' ? USER_MEMBER_ID : authorId
    const authorDisplayName = authorKind === 'user' ? 'User' : (getAgentName(authorId) ?? authorId)
    const fields = {
      channelId,
      channelName: this.#nameOf(channelId),
      messageId: message.id,
      authorKind,
      authorDisplayName,
      parentMessageId,
      content: body,
    }
    // Observers look whether a deliberation is under way. The message that opens one is still theirs to judge.
    bus.emitEphemeral(senderId, { type: 'channel.message.observed', ...fields })
    try {
      channelDeliberationEngine.handleMessage(message, { authorDisplayName })
    } catch (error) {
      log(`[channel-deliberation] handleMessage failed: ${errorMessage(error)}`)
    }
    for (const toAgentId of this.#mentionedIn(message)) {
      if (toAgentId !== authorId) bus.emitEvent(senderId, { type: 'channel.message', toAgentId, ...fields })
    }
  }

  #nameOf(channelId: string): string {
    try {
      return this.#dependencies.channelStore.getChannel(channelId)?.name ?? channelId
    } catch {
      return channelId
    }
  }

  #mentionedIn({ channelId, body }: ChannelMessage): string[] {
    const { channelStore, getAgentName, log } = this.#dependencies
    if (extractMentionHandles(body).length === 0) return []
    try {
      const members = channelStore.listChannelMembers(channelId)
      const handles = extractMentionHandles(joinMentionedNames(body, members, getAgentName))
      return resolveMentionedAgentIds(handles, members, getAgentName)
    } catch (error) {
      log(`[channel-dispatcher] members not listed: ${errorMessage(error)}`)
      return []
    }
  }
}
