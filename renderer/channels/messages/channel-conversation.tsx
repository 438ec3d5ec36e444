/*
 * Shows a channel's messages grouped by sender, with the typing strip below them. The grouping is
 * redone only when the message list changes, so a list that comes back as the same array costs
 * nothing.
 */
import { useMemo } from 'react'
import { ConversationList, inParts, ListedGroup } from './conversation-list.tsx'
import { groupBySender } from './groups.ts'
import { NoMessages } from './message-area.tsx'
import { ChannelTypingStrip } from './typing-strip.tsx'
import { useChannelMessages } from './use-channel-messages.ts'

export function ChannelConversation({ channelId }: { channelId: string }) {
  const messages = useChannelMessages(channelId)
  const groups = useMemo(() => groupBySender(messages), [messages])
  // Stands after both hooks, which must run in every render, even for an empty channel.
  if (messages.length === 0) return <NoMessages>No messages yet</NoMessages>
  return (
    <ConversationList count={messages.length}>
      {inParts(
        groups.map((group, index) => (
          <ListedGroup key={group[0]!.id} messages={group} following={groups.length - 1 - index} />
        )),
      )}
      <ChannelTypingStrip channelId={channelId} />
    </ConversationList>
  )
}
