/*
 * Draws a run of messages from one sender under a single header with avatar, name and time, and
 * below it each message with its quote, text and reactions. MessageGroup works out who speaks and
 * which messages show a time of their own, and hands both down to Message. The hover actions stand
 * once per group and act on its first message. Reactions and the reply that is being written live
 * in the chat store, not here.
 */
import { stripMentionsTrailer } from '../../chat/conversation/index.ts'
import { formatFullTime } from '../../deliveries/threads/delivery-times.ts'
import { OneLine } from '../../kit/index.ts'
import { AgentAvatar, RoleBadge } from '../../org/index.ts'
import { useChatStore } from '../../stores.ts'
import { referTo } from '../chat-store.ts'
import { formatTime } from '../texts.ts'
import type { ChatPageMessage } from '../transcript-messages.ts'
import { ChatMessage } from './chat-message.tsx'
import { findTimed } from './groups.ts'
import { CURRENT_REACTOR, MessageHoverActions, QUICK_REACTION } from './message-hover-actions.tsx'
import { ReactionRow } from './reaction-row.tsx'
import { ReplyPreview } from './reply-preview.tsx'
import { UserMessageAvatar } from './user-message-avatar.tsx'

export type MessageGroupProps = {
  /**
   * Must hold at least one: the first gives the header, the key facts of the sender and the target
   * of the hover actions.
   */
  messages: ChatPageMessage[]
  /** Of a chat with one agent. */
  agentId?: string
  agentName?: string
}

/** What somebody has said in a row, under one name. */
export function MessageGroup({ messages, agentId, agentName }: MessageGroupProps) {
  const [first] = messages as [ChatPageMessage]
  // Holds the same objects as messages, since `includes` below compares by identity. With messages
  // at minutes 0, 4 and 6, those at 0 and 6 are timed; the first has its time in the header
  // already, so just the one at 6 shows another.
  const timed = findTimed(messages)
  // Null for the user, which picks the user's avatar and leaves out the role badge. In a chat with
  // one agent, the given id and name take precedence over those in the message.
  const sender = first.isUser ? null : { id: agentId ?? first.senderId, name: agentName ?? first.senderName }
  // In a chat with one agent this is set for the user's groups too, where sender is null, so that
  // a quote of the agent in the user's reply can get its avatar.
  const agent = agentId && agentName ? { id: agentId, name: agentName } : sender
  const reply = () => {
    const senderName = sender?.name ?? first.senderName
    // Quotes the name that the header shows, which may differ from the one stored in the message.
    useChatStore.getState().setReplyingTo(referTo({ ...first, senderName }))
  }
  return (
    <article
      className="message-group"
      aria-label={`${sender?.name ?? first.senderName}, ${formatTime(first.timestamp)}`}
    >
      {sender ? (
        <AgentAvatar agentId={sender.id} agentName={sender.name} size={24} />
      ) : (
        <UserMessageAvatar fallbackName={first.senderName} />
      )}
      <div className="message-group-content">
        <header>
          <b>
            <OneLine>{sender?.name ?? first.senderName}</OneLine>
          </b>
          {sender && <RoleBadge agentId={sender.id} />}
          <MessageTime message={first} />
        </header>
        {messages.map((message) => (
          <Message
            key={message.id}
            message={message}
            agent={agent}
            showsTime={message !== first && timed.includes(message)}
          />
        ))}
      </div>
      <HoverActions message={first} onReply={reply} />
    </article>
  )
}

function MessageTime({ message: { timestamp } }: { message: ChatPageMessage }) {
  return <time title={formatFullTime(timestamp)}>{formatTime(timestamp)}</time>
}

type MessageProps = {
  message: ChatPageMessage
  /** Whom it may answer. */
  agent: { id: string; name: string } | null
  showsTime: boolean
}

function Message({ message, agent, showsTime }: MessageProps) {
  // Selects the reactions of this one message, so that a reaction elsewhere doesn't draw it anew.
  const reactions = useChatStore((state) => state.messageReactions[message.id])
  const { toggleReaction } = useChatStore.getState()
  const { replyTo } = message
  return (
    <>
      {showsTime && <MessageTime message={message} />}
      {replyTo && (
        <ReplyPreview replyTo={replyTo} agentId={agent?.name === replyTo.senderName ? agent.id : undefined} />
      )}
      <ChatMessage message={message} />
      {reactions && (
        <ReactionRow reactions={reactions} onToggle={(emoji) => toggleReaction(message.id, emoji, CURRENT_REACTOR)} />
      )}
    </>
  )
}

function HoverActions({ message, onReply }: { message: ChatPageMessage; onReply: () => void }) {
  // Comes down to a boolean, so this is drawn anew when the user's own thumbs-up changes, not when
  // others react.
  const hasThumbsUp = useChatStore(
    (state) => state.messageReactions[message.id]?.[QUICK_REACTION]?.includes(CURRENT_REACTOR) ?? false,
  )
  const react = (emoji: string) => useChatStore.getState().toggleReaction(message.id, emoji, CURRENT_REACTOR)
  return (
    <MessageHoverActions
      text={stripMentionsTrailer(message.content)}
      userHasThumbsUp={hasThumbsUp}
      onReact={react}
      onReply={onReply}
    />
  )
}
