/*
 * Shows a thread as one row of the inbox, and its members below while it is open. `ThreadRow`
 * reads from the inbox state whether it is open or selected and gives the parts their data;
 * checkbox, star, opener, chip and dismiss button each call an action of the store. The row keeps
 * no state of its own, so what it shows changes only through the store, its props or the hour hook
 * in `Opener`.
 */
import { memo } from 'react'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { Checkbox, IconButton, icons, OneLine, useHour } from '../../kit/index.ts'
import { AgentAvatar, RoleBadge } from '../../org/index.ts'
import { useInbox, useInboxStore } from '../inbox-context.ts'
import { stripMd } from '../plain-text.ts'
import type { DeliveryThread } from './delivery-threads.ts'
import { formatDeliveryTimestamp, formatFullTime } from './delivery-times.ts'
import { SubscriptionChip } from './subscription-chip.tsx'
import { ThreadMember } from './thread-member.tsx'
import './thread-row.css'

/** No line shows more of a text than this. */
const MAX_LINE_LENGTH = 1_000

/** A thread in the list, shown by its newest delivery; open, it holds them all. */
export const ThreadRow = memo(({ thread }: { thread: DeliveryThread }) => {
  const { threadId, latest, members } = thread
  // The row speaks for the newest delivery: its id is what gets selected and starred, while
  // opening goes by the id of the thread.
  const { id, body, read, agentId } = latest
  // Asks for a yes or no instead of the open id, so the answer changes only for the rows that open
  // or close.
  const isOpen = useInbox(({ openThreadId }) => openThreadId === threadId)
  const isSelected = useInbox(({ selection }) => selection.has(id))
  // An open thread has no button for the whole, because each of its agent's members then offers
  // its own.
  const mayDismiss = useInbox(({ mode }) => mode === 'inbox') && !isOpen
  const { toggleSelect } = useInboxStore().getState()
  return (
    <li>
      <div className="thread-row" data-delivery={id} data-read={read} data-active={isOpen || isSelected}>
        <Checkbox
          aria-label={`Select ${lineOf(latest.title)}`}
          checked={isSelected}
          onChange={() => toggleSelect(id)}
        />
        <Star delivery={latest} />
        <Opener thread={thread} isOpen={isOpen} />
        <SubscriptionChip agentId={agentId} />
        <span className="thread-row-body">{body && ` · ${lineOf(body)}`}</span>
        {mayDismiss && <Dismiss thread={thread} />}
      </div>
      {isOpen &&
        members.map((member) => <ThreadMember key={member.id} member={member} isAlone={members.length === 1} />)}
    </li>
  )
})

/**
 * Cuts first and strips after, so a very long body costs no more than its first 1,000 characters.
 * `ThreadRow` can use it from above because it is called only on render.
 */
const lineOf = (text: string) => stripMd(text.slice(0, MAX_LINE_LENGTH))

function Star({ delivery: { id, starred } }: { delivery: DeliveryRecord }) {
  // The wanted state is sent, not a mere toggle: for a starred delivery `star` gets `false`.
  const { star } = useInboxStore().getState()
  return (
    <IconButton
      place="row"
      icon={icons.star}
      label={starred ? 'Unstar' : 'Star'}
      tone={starred ? 'marked' : 'plain'}
      weight={starred ? 'fill' : 'regular'}
      onClick={() => void star(id, !starred)}
    />
  )
}

/** Takes the clicks of the whole row that no other control takes. */
function Opener({ thread, isOpen }: { thread: DeliveryThread; isOpen: boolean }) {
  const { latest, members, unreadCount } = thread
  const { agentId, agentName, title, timestamp } = latest
  const { toggleThread } = useInboxStore().getState()
  // The short time depends on the present moment, which is taken anew on each render. Without a
  // render, a row left standing past midnight would go on showing 14:05 instead of the day.
  useHour()
  return (
    <button type="button" className="thread-row-opener" aria-expanded={isOpen} onClick={() => toggleThread(thread)}>
      <span className="thread-row-sender">
        <AgentAvatar agentId={agentId} agentName={agentName} size={22} />
        <OneLine>{agentName}</OneLine>
        <RoleBadge agentId={agentId} />
      </span>
      <OneLine>{lineOf(title)}</OneLine>
      {members.length > 1 && <small title={`${members.length} messages in thread`}>· {members.length} messages</small>}
      {unreadCount > 0 && <strong>· {unreadCount} unread</strong>}
      <time title={formatFullTime(timestamp)}>{formatDeliveryTimestamp(timestamp)}</time>
    </button>
  )
}

function Dismiss({ thread }: { thread: DeliveryThread }) {
  const { dismiss, dismissThread } = useInboxStore().getState()
  // With one member, `latest` is that member, so the single dismissal covers the whole thread.
  const isAlone = thread.members.length === 1
  return (
    <span className="thread-row-dismiss">
      <IconButton
        place="header"
        icon={icons.close}
        label={isAlone ? 'Dismiss from inbox' : 'Dismiss thread'}
        onClick={() => (isAlone ? dismiss(thread.latest) : dismissThread(thread))}
      />
    </span>
  )
}
