import { USER_MEMBER_ID } from '../../window-bridge/channels.ts'
import type { ChannelStore } from './channel-store.ts'

/** The user is a member of every channel: an agent that gives itself this id would read and write everywhere, as the user. */
export function isAgentInChannel(
  channelStore: Pick<ChannelStore, 'isChannelMember'>,
  channelId: string,
  agentId: string,
): boolean {
  return agentId !== USER_MEMBER_ID && channelStore.isChannelMember(channelId, agentId)
}
