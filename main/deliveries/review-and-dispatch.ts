import type { createDeliveries } from './create-deliveries.ts'
import type { ReviewAnswer, ReviewDecision } from './review-chain.ts'

type Dependencies = Pick<
  ReturnType<typeof createDeliveries>,
  'deliveryStore' | 'reviewChain' | 'reviewRouting' | 'agentDeliveries'
>

/** A decision that is taken outside a run of the reviewer. When it is the last one, those who have subscribed are told. */
export function reviewDeliveryAndDispatch(
  review: ReviewDecision,
  { deliveryStore, reviewChain, reviewRouting, agentDeliveries }: Dependencies,
): ReviewAnswer {
  const author = deliveryStore.getById(review.deliveryId)?.agentId ?? review.actorAgentId
  const outcome = reviewChain.decideReview(review, reviewRouting.hooksFor(author))
  if (outcome.ok && (outcome.finalized || review.decision === 'reject')) {
    void agentDeliveries.dispatchDeliverySubscriptions(outcome.record, 'subscription-dispatch:review-terminal')
  }
  return outcome
}
