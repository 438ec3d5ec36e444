/*
 * Renders one delivery in full below the row of its open thread: sender and time, heading,
 * attachments, text and actions. A delivery that is alone leaves out the name and the heading,
 * which the row above already shows.
 */
import { memo } from 'react'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { Markdown, repairModelText } from '../../kit/index.ts'
import { DeliveryAttachmentPreview } from '../attachments/delivery-attachment-preview.tsx'
import { stripMd } from '../plain-text.ts'
import { DeliveryIcons } from './delivery-icons.tsx'
import { splitHeading, wholeTextOf } from './delivery-threads.ts'
import { formatFullTime } from './delivery-times.ts'
import { MemberActions } from './member-actions.tsx'

/**
 * `isAlone` is true when the thread has this one member. Both props are compared by identity in
 * `memo`, so a changed delivery must come as a new object.
 */
type ThreadMemberProps = { member: DeliveryRecord; isAlone: boolean }

/** One delivery of the open thread, whole. */
export const ThreadMember = memo(({ member, isAlone }: ThreadMemberProps) => {
  const { id, sender, agentName, timestamp, attachments } = member
  const time = formatFullTime(timestamp)
  // Among several members each needs its own heading, so it is split off the text.
  const { heading, text } = isAlone ? { heading: '', text: wholeTextOf(member) } : splitHeading(member)
  return (
    <article className="thread-member" data-sender={sender} data-delivery={isAlone ? undefined : id}>
      <small>
        {isAlone ? time : `${sender === 'user' ? 'You' : agentName} · ${time}`}
        <DeliveryIcons delivery={member} />
      </small>
      {heading && <strong>{stripMd(heading)}</strong>}
      <DeliveryAttachmentPreview ownerId={id} attachments={attachments} />
      <Markdown look="compact" text={repairModelText(text)} />
      <MemberActions member={member} />
    </article>
  )
})
