import { useEffect, useMemo, useRef, useState } from 'react'
import type { ChannelMessage, ChannelReaction } from '../../../window-bridge/channels.ts'
import { USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { settle } from '../../../window-bridge/result.ts'
import { useTarvioAgents } from '../../org/index.ts'
import { useChatStore } from '../../stores.ts'
import { onLocalChannelMessagePosted } from '../local-channel-messages.ts'
import { applyDeleted, applyEdited, applyPosted, INITIAL_LIMIT } from '../message-list.ts'
import type { ChatPageMessage } from '../transcript-messages.ts'

type Change = (messages: ChannelMessage[]) => ChannelMessage[]

/** The newest messages of an open channel, the oldest first, as they come and change. */
export function useChannelMessages(channelId: string) {
  const [messages, setMessages] = useState<ChannelMessage[] | null>(null)
  const { agents } = useTarvioAgents()
  /** What happens until the first answer, which may know nothing of it yet. */
  const early = useRef<Change[]>([])

  useEffect(() => {
    let isWanted = true
    early.current = []
    const apply = (change: Change) =>
      setMessages((shown) => {
        if (shown) return change(shown)
        early.current.push(change)
        return shown
      })
    const post = (message: ChannelMessage) => {
      if (message.channelId === channelId) apply((shown) => applyPosted(shown, message))
    }
    const { noteReactions, dropReaction } = useChatStore.getState()
    const leave = [
      onLocalChannelMessagePosted(post),
      tarvio.onChannelMessagePosted(post),
      tarvio.onChannelMessageEdited((message) => {
        if (message.channelId === channelId) apply((shown) => applyEdited(shown, message))
      }),
      tarvio.onChannelMessageDeleted((deleted) => {
        if (deleted.channelId === channelId) apply((shown) => applyDeleted(shown, deleted.messageId))
      }),
      tarvio.onChannelReactionAdded((reaction) => noteReactions([toReaction(reaction)])),
      tarvio.onChannelReactionRemoved((reaction) => {
        if (reaction.channelId === channelId) dropReaction(toReaction(reaction))
      }),
    ]
    void settle(tarvio.channelsListMessages(channelId, { limit: INITIAL_LIMIT, newestFirst: true })).then((listed) => {
      if (!isWanted) return
      const loaded = listed.ok ? listed.value.toReversed() : []
      setMessages(early.current.reduce((list, change) => change(list), loaded))
    })
    void settle(tarvio.channelsListChannelReactions(channelId)).then((reactions) => {
      if (isWanted && reactions.ok) noteReactions(reactions.value.map(toReaction))
    })
    return () => {
      isWanted = false
      for (const stop of leave) stop()
    }
  }, [channelId])

  const names = useMemo(() => new Map(agents.map(({ id, name }) => [id, name])), [agents])
  return {
    isLoading: messages === null,
    messages: useMemo(() => (messages ?? []).map((message) => toChatMessage(message, names)), [messages, names]),
  }
}

/** The user is "You" wherever reactions are shown. */
function toReaction({ messageId, emoji, authorId }: Pick<ChannelReaction, 'messageId' | 'emoji' | 'authorId'>) {
  return { messageId, emoji, reactor: authorId === USER_MEMBER_ID ? 'You' : authorId }
}

function toChatMessage(message: ChannelMessage, names: Map<string, string>): ChatPageMessage {
  const { id, authorId, authorKind, body, createdAt } = message
  const isUser = authorKind === 'user'
  const senderName = isUser ? 'You' : (names.get(authorId) ?? authorId)
  return { id, senderId: authorId, senderName, isUser, content: body, timestamp: createdAt }
}
