/** The agents and channels of the user's organisations, as far as the composer writes to them and names them. */
import type { StoreApi } from 'zustand'

type ChatTarget = { agentId: string; agentName: string }
type Channel = { id: string; name: string; topic: string | null; orgId: string | null }
type ChannelPost = { channelId: string; authorKind: 'user'; authorId: 'user'; body: string }

export type Team<Message = unknown> = {
  /** With whom the user talks in the agents' chat. */
  chat: Pick<
    StoreApi<{
      chatTarget: ChatTarget | null
      selectedChannelId: string | null
      /** The message that the next text to an agent answers. */
      replyingTo: { senderName: string; preview: string } | null
      clearChatTarget(): void
      clearChannelSelection(): void
      clearReplyingTo(): void
      sendAgentMessage(prompt: string): void | Promise<void>
    }>,
    'getState' | 'subscribe'
  >
  channels: Pick<
    StoreApi<{
      channels: Channel[]
      membersByChannel: Readonly<Record<string, { agentId: string }[] | undefined>>
      loadMembers(channelId: string): Promise<void>
    }>,
    'getState' | 'subscribe'
  >
  getActiveOrgId(): string | null
  listAgents(): Promise<MentionableAgent[]>
  getOrgs(): Promise<Organisation[]>
  channelsPostMessage(post: ChannelPost): Promise<Message>
  /** Shows the post in its channel at once. */
  publishLocalChannelMessagePosted(message: Message): void
}

export type MentionableAgent = {
  id: string
  name: string
  role?: string | null
  departmentName?: string | null
  orgId?: string | null
}
export type Organisation = { id: string; name: string }

/** Whom the next text goes to; nobody stands for the main chat. */
export type PillContext =
  { pillKind: 'agent' | 'channel'; pillId: string; pillName: string } | { pillKind: null; pillId: null; pillName: null }

export const EMPTY: PillContext = { pillKind: null, pillId: null, pillName: null }

export function derivePillContext(
  chatTarget: ChatTarget | null,
  selectedChannelId: string | null,
  channels: readonly Pick<Channel, 'id' | 'name'>[],
): PillContext {
  if (chatTarget) return { pillKind: 'agent', pillId: chatTarget.agentId, pillName: chatTarget.agentName }
  const channel = channels.find(({ id }) => id === selectedChannelId)
  return channel ? { pillKind: 'channel', pillId: channel.id, pillName: channel.name } : EMPTY
}
