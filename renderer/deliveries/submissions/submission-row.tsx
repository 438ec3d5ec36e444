/*
 * Shows one submission that waits for a reviewer, with the buttons by which the user answers it.
 * The state of all rows lies in one shared store of answers, from which each row picks what
 * concerns its own id. A press calls an action of that store, which sends the answer and reloads
 * the list; the row then changes or goes with its new props.
 */
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { Button, OneLine, TextArea, useReadingTime } from '../../kit/index.ts'
import { AgentAvatar, RoleBadge } from '../../org/index.ts'
import type { ReviewAnswers } from './review-answers.ts'

/**
 * The place is the row's index among the submissions shown; it serves only to tell one question
 * from the next.
 */
type SubmissionRowProps = { delivery: DeliveryRecord; place: number; useAnswers: ReviewAnswers }

export function SubmissionRow({ delivery, place, useAnswers }: SubmissionRowProps) {
  const { id, agentId, agentName, title, body, currentReviewerAgentId, nextRoleInChain } = delivery
  // Picks a plain boolean, so a row renders again only when its own form opens or closes.
  const isRejecting = useAnswers(({ rejectingId }) => rejectingId === id)
  // Missing or empty when there is nothing to tell; the store clears it as a new answer begins.
  const error = useAnswers(({ errors }) => errors[id])
  return (
    <article className="submission">
      <header>
        <AgentAvatar agentId={agentId} agentName={agentName} size={20} />
        <OneLine>{agentName}</OneLine>
        <RoleBadge agentId={agentId} />
        {nextRoleInChain && <small>awaiting {nextRoleInChain}</small>}
      </header>
      <strong>{title}</strong>
      {body && <p>{body}</p>}
      <Answers
        delivery={delivery}
        isRejecting={isRejecting}
        question={`${place} ${id} ${currentReviewerAgentId}`}
        useAnswers={useAnswers}
      />
      {error && (
        <small className="submission-error" role="alert">
          {error}
        </small>
      )}
    </article>
  )
}

type AnswersProps = {
  delivery: DeliveryRecord
  isRejecting: boolean
  /**
   * After an answer the next submission may come to the same place, or the same one for the next reviewer: the second press of
   * a double click must not answer that.
   */
  question: string
  useAnswers: ReviewAnswers
}

function Answers({ delivery, isRejecting, question, useAnswers }: AnswersProps) {
  const { id } = delivery
  // Names the answer under way, so that only its button shows as busy. It is undefined when there
  // is none.
  const answering = useAnswers((state) => state.answering[id])
  // The store holds one text for the one open form. Other rows pick an empty string and are not
  // rendered with each key typed.
  const feedback = useAnswers((state) => (isRejecting ? state.feedback : ''))
  // Read without subscribing: the actions stay the same for as long as the store lives.
  const { answer, startRejecting, setFeedback, stopRejecting } = useAnswers.getState()
  const isReadable = useReadingTime(question)
  // The store drops its entry only after the list has been reloaded, so a successful answer keeps
  // the buttons locked until then.
  const disabled = answering !== undefined || !isReadable
  // The form takes the place of the three buttons. Cancel is never locked, since it sends nothing.
  if (isRejecting) {
    return (
      <>
        <TextArea
          label="Feedback"
          placeholder="Tell the agent what to fix before re-submitting…"
          rows={3}
          autoFocus
          value={feedback}
          onChange={(event) => setFeedback(event.target.value)}
        />
        <footer>
          <Button
            kind="danger"
            size="small"
            disabled={disabled}
            busy={answering === 'reject' && 'Sending…'}
            onClick={() => void answer(delivery, 'reject')}
          >
            Send rejection
          </Button>
          <Button size="small" onClick={stopRejecting}>
            Cancel
          </Button>
        </footer>
      </>
    )
  }
  return (
    <footer>
      <Button
        kind="success"
        size="small"
        disabled={disabled}
        busy={answering === 'approve' && 'Approving…'}
        onClick={() => void answer(delivery, 'approve')}
      >
        Approve
      </Button>
      <Button size="small" disabled={disabled} onClick={() => startRejecting(id)}>
        Reject
      </Button>
      <Button
        kind="quiet"
        size="small"
        disabled={disabled}
        busy={answering === 'passThrough' && 'Passing on…'}
        onClick={() => void answer(delivery, 'passThrough')}
      >
        Pass-through
      </Button>
    </footer>
  )
}
