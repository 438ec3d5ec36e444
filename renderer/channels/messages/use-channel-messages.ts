/*
 * Keeps the messages of one channel up to date from two sources: a first request for the newest
 * ones and the events that follow. Events that arrive before the answer wait in `early` and are
 * replayed on the loaded list; later ones change the shown list directly. Reactions go to the chat
 * store instead of the list. At the end, each stored message is turned into the form that the
 * conversation draws.
 */
import { useEffect, useMemo, useState } from 'react'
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
export function useChannelMessages(channelId: string): ChatPageMessage[] {
  const [messages, setMessages] = useState<ChannelMessage[] | null>(null)
  const { agents } = useTarvioAgents()

  useEffect(() => {
    let isWanted = true
    // A copy of the state that the handlers can read at once; null means that the first answer is
    // still due.
    let shown: ChannelMessage[] | null = null
    /** What happens until the first answer, which may know nothing of it yet. */
    const early: Change[] = []
    const show = (list: ChannelMessage[]) => {
      shown = list
      setMessages(list)
    }
    const apply = (change: Change) => {
      if (shown) show(change(shown))
      else early.push(change)
    }
    // Serves both the messages posted in this window and those announced by the bridge, and lets
    // through just this channel's.
    const post = (message: ChannelMessage) => {
      if (message?.channelId === channelId) apply((list) => applyPosted(list, message))
    }
    const { noteReactions, dropReaction } = useChatStore.getState()
    // Subscribed before the request below goes out, so that nothing posted in between is missed.
    const leave = [
      onLocalChannelMessagePosted(post),
      tarvio.onChannelMessagePosted(post),
      tarvio.onChannelMessageEdited((message) => {
        if (message.channelId === channelId) apply((list) => applyEdited(list, message))
      }),
      tarvio.onChannelMessageDeleted((deleted) => {
        if (deleted.channelId === channelId) apply((list) => applyDeleted(list, deleted.messageId))
      }),
      tarvio.onChannelReactionAdded((reaction) => noteReactions([toReaction(reaction)])),
      tarvio.onChannelReactionRemoved((reaction) => {
        if (reaction.channelId === channelId) dropReaction(toReaction(reaction))
      }),
    ]
    void settle(tarvio.channelsListMessages(channelId, { limit: INITIAL_LIMIT, newestFirst: true })).then((listed) => {
      if (!isWanted) return
      // The answer has the newest first, the list the oldest first. A failed request counts as an
      // empty list, so the hook still leaves its waiting state.
      const loaded = listed.ok ? listed.value.toReversed() : []
      // Replays in order of arrival: a message posted and then edited while loading ends up with
      // its edited text.
      show(early.reduce((list, change) => change(list), loaded))
    })
    void settle(tarvio.channelsListChannelReactions(channelId)).then((reactions) => {
      if (isWanted && reactions.ok) noteReactions(reactions.value.map(toReaction))
    })
    return () => {
      // Answers that come after the channel was left are dropped; the subscriptions are ended one
      // by one.
      isWanted = false
      for (const stop of leave) stop()
    }
  }, [channelId])

  const names = useMemo(() => new Map(agents.map(({ id, name }) => [id, name])), [agents])
  /** Only what has changed is drawn anew. */
  const [drawn] = useState(() => new WeakMap<ChannelMessage, ChatPageMessage>())
  return useMemo(
    () =>
      (messages ?? []).map((message) => {
        // The same stored object gives back the same drawn object unless the sender's name has
        // changed, say when the agents load after the messages. The groups compare messages by
        // identity, so a fresh object would have them drawn anew.
        const before = drawn.get(message)
        const now = toChatMessage(message, names)
        if (before?.senderName === now.senderName) return before
        drawn.set(message, now)
        return now
      }),
    [messages, names, drawn],
  )
}

/** The user is "You" wherever reactions are shown. */
function toReaction({ messageId, emoji, authorId }: Pick<ChannelReaction, 'messageId' | 'emoji' | 'authorId'>) {
  // Must match CURRENT_REACTOR, by which the buttons tell whether the user has reacted.
  return { messageId, emoji, reactor: authorId === USER_MEMBER_ID ? 'You' : authorId }
}

function toChatMessage(message: ChannelMessage, names: Map<string, string>): ChatPageMessage {
  const { id, authorId, authorKind, body, createdAt } = message
  const isUser = authorKind === 'user'
  // An author who isn't among the agents appears by id.
  const senderName = isUser ? 'You' : (names.get(authorId) ?? authorId)
  return { id, senderId: authorId, senderName, isUser, content: body, timestamp: createdAt }
}
