/*
 * Runs the store of review answers against a bridge that only records what it is sent. Each case
 * of the table gets a store of its own, writes a draft, answers twice in a row and then checks
 * what was sent, what the user reads and what became of the draft.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { createReviewAnswers, type ReviewAnswer } from './review-answers.ts'

/**
 * Holds just the two fields that sending an answer reads.
 */
const submission = { id: '1', currentReviewerAgentId: 'boss' } as DeliveryRecord

const answers: {
  answer: ReviewAnswer
  feedback?: string
  to?: object
  reply?: object
  /**
   * When absent, nothing may reach the bridge. An empty object asks for one call, whatever it
   * holds.
   */
  sent?: object
  /**
   * Empty when the answer is to count.
   */
  error: string
}[] = [
  { answer: 'approve', sent: { deliveryId: '1', actorAgentId: 'boss' }, error: '' },
  {
    answer: 'reject',
    feedback: ' Too short ',
    sent: { deliveryId: '1', actorAgentId: 'boss', feedback: 'Too short' },
    error: '',
  },
  { answer: 'reject', feedback: '  ', error: 'Feedback is required when rejecting a submission.' },
  { answer: 'approve', to: { id: '1' }, error: 'No reviewer assigned to this submission.' },
  { answer: 'passThrough', reply: { ok: false }, sent: {}, error: 'Pass-through failed' },
  { answer: 'passThrough', reply: { ok: false, error: 'Gone' }, sent: {}, error: 'Gone' },
]

test('the user answers in the place of the reviewer, and reads why an answer did not count', async () => {
  for (const { answer, feedback = '', to = submission, reply = { ok: true }, sent, error } of answers) {
    const calls: object[] = []
    let reloads = 0
    // Serves all three methods, so the cases check what is sent but not by which method.
    const take = async (review: object) => {
      calls.push(review)
      return reply as never
    }
    const drafts = new Map<string, string>()
    const useAnswers = createReviewAnswers({
      drafts,
      bridge: { reviewDeliveryApprove: take, reviewDeliveryPassThrough: take, reviewDeliveryReject: take },
      reload: async () => void reloads++,
    })
    // Opening the form for another submission empties the text, so coming back shows that it is
    // restored from the drafts.
    useAnswers.getState().startRejecting('1')
    useAnswers.getState().setFeedback(feedback)
    useAnswers.getState().startRejecting('2')
    useAnswers.getState().startRejecting('1') // with what was written there
    // Not awaited yet: the second call has to find the first still under way and return without
    // sending.
    const first = useAnswers.getState().answer(to as DeliveryRecord, answer)
    await useAnswers.getState().answer(to as DeliveryRecord, answer) // a double click
    await first
    // Calls, then reloads: an approval gives [1, 1], a refusal by the bridge [1, 0], a rejection
    // of blanks only [0, 0].
    assert.deepEqual([calls.length, reloads], [sent ? 1 : 0, error ? 0 : 1])
    assert.partialDeepStrictEqual(calls, sent ? [sent] : [])
    assert.partialDeepStrictEqual(useAnswers.getState(), { errors: { 1: error }, answering: {} })
    // Only a rejection that counted closes the form; an approval leaves it open.
    assert.equal(useAnswers.getState().rejectingId, answer === 'reject' && !error ? null : '1')
    // Writing has stored a draft in every case, even an empty one. It goes when the answer counts,
    // and stays for another try when it fails.
    assert.equal(drafts.has('1'), Boolean(error))
  }
})
