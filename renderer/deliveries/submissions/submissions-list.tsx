/*
 * Lists the submissions that are still pending and gives their rows one shared store for the
 * user's answers. The deliveries come from the inbox, and the answers store gets the inbox's
 * refresh to call after an answer has counted.
 */
import { useState } from 'react'
import { EmptyState, icons, ScrollArea } from '../../kit/index.ts'
import { openReviewAnswers } from '../../stores.ts'
import { useInbox, useInboxStore } from '../inbox-context.ts'
import { SubmissionRow } from './submission-row.tsx'
import './submissions-list.css'

/** Work that waits for a reviewer. The user may answer each in the place of the agent that is asked. */
export function SubmissionsList() {
  // Filtered outside the selector, which would otherwise return a new array at every call and seem
  // changed each time.
  const submissions = useInbox(({ deliveries }) => deliveries).filter(({ reviewState }) => reviewState === 'pending')
  const inbox = useInboxStore()
  // Made once per mount; a new store at each render would close the form being written in.
  const [useAnswers] = useState(() => openReviewAnswers(inbox.getState().refresh))
  if (submissions.length === 0) {
    return (
      <EmptyState
        icon={icons.inbox}
        title="No submissions waiting for review"
        hint="Worker-tier agents send finished work up the chain via submit_for_review."
      />
    )
  }
  return (
    <ScrollArea className="submissions">
      {submissions.map((delivery, place) => (
        <SubmissionRow key={delivery.id} delivery={delivery} place={place} useAnswers={useAnswers} />
      ))}
    </ScrollArea>
  )
}
