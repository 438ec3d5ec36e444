/**
 * Work of an agent passes the seats above it before it reaches the user. Each may approve it, reject it or pass it through;
 * empty seats are skipped.
 */
import type { DeliveryRecord, ReviewChainEntry } from '../../window-bridge/deliveries.ts'
import { findNextReviewer, type OrgGraphSnapshot, resolveOrgRole } from '../../window-bridge/org-positions.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import type { ExternalContext } from '../engine/index.ts'
import { quoted } from '../model-text/quoted.ts'
import type { DeliveryStore } from './delivery-store.ts'

/**
 * Applies to the quoted text alone; the remark about the cut comes on top.
 */
const MAX_REVIEW_CONTENT_LENGTH = 12_000
/** No budget ends the runs of coding CLIs: an author and a reviewer that disagree would go on for ever. */
const MAX_REJECTIONS_PER_DAY = 5
const DAY_MS = 24 * 60 * 60_000
/**
 * Added just when something was cut off, so that the reviewer does not take the missing end for a
 * flaw in the work.
 */
const CUT = '[review content truncated for prompt size; do not reject solely because the preview is incomplete]'

/**
 * Reviewers are woken with "review_request", an author who has to correct its work with "direct".
 */
type WakeOptions = {
  source: 'review_request' | 'direct'
  metadata: Record<string, unknown>
  externalContext?: ExternalContext
}
export type ReviewHooks = {
  wakeAgent(agentId: string, text: string, options: WakeOptions): void
  /** The conversation outside the app in which the author works. */
  externalContext: ExternalContext | null
}
type Dependencies = {
  deliveryStore: DeliveryStore
  getOrgGraph: () => OrgGraphSnapshot
  /** Tells the pages what has become of a delivery. */
  tellActivity: (authorId: string, type: 'delivery' | 'error', content: string) => void
  /** For what only the user can settle. */
  tellUser: (authorId: string, content: string) => void
  now: () => number
}

type Reviewer = NonNullable<ReturnType<typeof findNextReviewer>>

export type ReviewDecision = {
  deliveryId: string
  decision: ReviewChainEntry['decision']
  feedback?: string
  actorAgentId: string
  /** The user decides in the reviewer's place. */
  isByUser?: boolean
}
/**
 * finalized is true when no further reviewer follows an approval or a pass-through. A rejection
 * also ends the chain but answers false, so callers have to look at the decision as well.
 */
export type ReviewAnswer = { ok: true; record: DeliveryRecord; finalized: boolean } | { ok: false; error: string }

/**
 * Keeps no state of its own: where a delivery stands is written in its record, so a review can go
 * on after a restart.
 */
export class ReviewChain {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Wakes the first reviewer. null when no seat above the author is filled. */
  requestReview({ deliveryId, authorAgentId }: { deliveryId: string; authorAgentId: string }, hooks: ReviewHooks) {
    const { deliveryStore, getOrgGraph } = this.#dependencies
    // Begins at the lowest role, so the first filled seat above it is found.
    const next = findNextReviewer(authorAgentId, 'agent', getOrgGraph())
    if (!next) return null
    const record = deliveryStore.getById(deliveryId)
    if (record) this.#wake(hooks, next, record, {})
    // The caller writes this reviewer into the record; here it is only woken.
    return { reviewerAgentId: next.agentId, role: next.role }
  }

  /**
   * Checks everything before it writes anything, so a refusal leaves the record as it was.
   * Approving and passing through move the delivery on in the same way and differ in what the
   * entry says.
   */
  decideReview(review: ReviewDecision, hooks: ReviewHooks): ReviewAnswer {
    const { deliveryStore, getOrgGraph, now } = this.#dependencies
    const { deliveryId, decision, actorAgentId } = review
    const record = deliveryStore.getById(deliveryId)
    const refuse = (error: string): ReviewAnswer => ({ ok: false, error })
    if (!record) return refuse(`Delivery "${deliveryId}" not found.`)
    // Stops a second decision on the same delivery. A record without a review state never went
    // through the chain and is called published.
    if (record.reviewState !== 'pending') {
      return refuse(`Delivery is already in "${record.reviewState ?? 'published'}" state.`)
    }
    const { currentReviewerAgentId } = record
    // When the record names no reviewer, this check lets the actor through and its seat decides.
    if (currentReviewerAgentId && currentReviewerAgentId !== actorAgentId) {
      return refuse(`Delivery is currently routed to ${currentReviewerAgentId}; ${actorAgentId} cannot act on it.`)
    }
    let graph: OrgGraphSnapshot
    try {
      graph = getOrgGraph()
    } catch (error) {
      return refuse(`Could not load org context: ${errorMessage(error)}`)
    }
    // A Manager moved down to a worker's seat after being asked still decides as Manager, by the
    // role noted in the record. That holds only for the reviewer named there, as others were
    // refused above.
    const seat = resolveOrgRole(actorAgentId, graph).role
    // Who was asked may have lost the seat since, and nobody else could decide then.
    const role = seat === 'agent' && currentReviewerAgentId ? record.nextRoleInChain : seat
    if (!role || role === 'agent') {
      return refuse('Workers cannot review submissions — only Manager / Chief / Executive tiers.')
    }

    const feedback = review.feedback?.trim()
    const entry = { reviewerAgentId: actorAgentId, role, decision, ...(feedback && { feedback }), ts: now() }
    if (decision === 'reject') return this.#reject(record, entry, hooks, review.isByUser)
    // Searches from the author's place in the chart, above the role that has just decided. If a
    // Manager approves and the Chief's seat is empty, a filled Executive seat comes next and the
    // delivery stays pending.
    const next = findNextReviewer(record.agentId, role, graph)
    // State, entry and next reviewer are written together and before the wake, so that a reviewer
    // who decides at once finds its own name in the record.
    const updated = deliveryStore.updateReviewState(deliveryId, {
      reviewState: next ? 'pending' : 'approved',
      appendReviewEntry: entry,
      currentReviewerAgentId: next?.agentId ?? null,
      nextRoleInChain: next?.role ?? null,
    })
    if (!updated) return refuse('Delivery vanished during update.')
    if (next) this.#wake(hooks, next, updated, { decision })
    else
      this.#dependencies.tellActivity(updated.agentId, 'delivery', `${updated.title}\n${updated.body}`.slice(0, 2_000))
    return { ok: true, record: updated, finalized: !next }
  }

  /**
   * Ends the chain at once, whatever seats are left above, and sends the work back to its author.
   */
  #reject(record: DeliveryRecord, entry: ReviewChainEntry, hooks: ReviewHooks, isByUser = false): ReviewAnswer {
    const { id, title, agentId } = record
    const updated = this.#dependencies.deliveryStore.updateReviewState(id, {
      reviewState: 'rejected',
      appendReviewEntry: entry,
      currentReviewerAgentId: null,
      nextRoleInChain: null,
    })
    if (!updated) return { ok: false, error: 'Delivery vanished during update.' }
    // Asked after the update, so that the present rejection counts too. When the user rejects, the
    // author is asked to correct its work however often it has failed.
    const isQuarrel = !isByUser && this.#isQuarrel(agentId)
    if (!isQuarrel) this.#askForCorrection(updated, entry, hooks)
    const { tellActivity, tellUser } = this.#dependencies
    tellActivity(agentId, 'delivery', `Submission rejected: ${title}`)
    if (isQuarrel) {
      const reason = `Rejected ${MAX_REJECTIONS_PER_DAY} times in a row, so I stopped trying: ${title}`
      tellActivity(agentId, 'error', reason)
      tellUser(agentId, reason)
    }
    return { ok: true, record: updated, finalized: false }
  }

  /** The author may have done much else since, or the app was started anew: then nothing else tells it what it wrote. */
  #askForCorrection(record: DeliveryRecord, { feedback }: ReviewChainEntry, hooks: ReviewHooks) {
    const { id, title, agentId, threadId, parentDeliveryId } = record
    const reason = feedback ? ` with feedback: ${feedback}` : '. Re-run with corrections.'
    // The corrected text comes back through review, also when the author only writes it down.
    const metadata = {
      reviewDeliveryId: id,
      decision: 'reject',
      ...(feedback && { feedback }),
      publishDelivery: true,
      ...(parentDeliveryId && { replyToDelivery: { id: parentDeliveryId, threadId } }), // where the user waits for it
    }
    const handedIn = quoteSubmission(record)
    const request = [
      `Your submission "${title}" was rejected by your reviewer${reason}`,
      ...(handedIn ? [`What you handed in:\n${handedIn}`] : []),
      'Answer with the whole corrected submission, not with what you have changed: it goes to your reviewer in place of the first.',
    ]
    // Goes to the author and not to a reviewer; the metadata above carries what links the new text
    // to the old.
    hooks.wakeAgent(agentId, request.join('\n\n'), {
      source: 'direct',
      metadata,
      ...(hooks.externalContext && { externalContext: hooks.externalContext }),
    })
  }

  /** All that the author has written lately was sent back. */
  #isQuarrel(authorId: string): boolean {
    // Relies on the store listing the newest first. One approved or pending delivery among the
    // last five is enough to let the author try again, and so is a rejection older than a day.
    const { deliveryStore, now } = this.#dependencies
    const latest = deliveryStore
      .list({ agentId: authorId })
      .filter(({ isNotice }) => !isNotice)
      .slice(0, MAX_REJECTIONS_PER_DAY)
    const rejected = latest.filter(
      ({ reviewState, timestamp }) => reviewState === 'rejected' && timestamp > now() - DAY_MS,
    )
    // Compared with the constant and not with the number found: an author whose only three
    // deliveries were all rejected has not reached the limit.
    return rejected.length === MAX_REJECTIONS_PER_DAY
  }

  /**
   * Used for the first reviewer and for those after it; decided is empty for the first and
   * otherwise holds the decision just taken. The activity is told under the author, not under the
   * reviewer who is woken.
   */
  #wake({ wakeAgent, externalContext }: ReviewHooks, reviewer: Reviewer, record: DeliveryRecord, decided: object) {
    const { id, agentId: authorAgentId, title } = record
    wakeAgent(reviewer.agentId, buildReviewRequestPrompt(record), {
      source: 'review_request',
      metadata: { reviewDeliveryId: id, authorAgentId, ...decided },
      ...(externalContext && { externalContext }),
    })
    this.#dependencies.tellActivity(
      authorAgentId,
      'delivery',
      `Submission queued for ${reviewer.role} review: ${title}`,
    )
  }
}

/**
 * Takes the content when the body is blank. Of 12,500 characters the first 12,000 are kept,
 * trimmed at the end and followed by the remark about the cut.
 */
function quoteSubmission({ body, content }: DeliveryRecord): string {
  const text = body.trim() || content.trim()
  const isLong = text.length > MAX_REVIEW_CONTENT_LENGTH
  return quoted('submission', isLong ? `${text.slice(0, MAX_REVIEW_CONTENT_LENGTH).trimEnd()}\n\n${CUT}` : text)
}

/**
 * Repeats the delivery id in the required action, since the reviewer has to hand it back with its
 * decision and decideReview finds the record by it.
 */
export function buildReviewRequestPrompt(record: DeliveryRecord): string {
  const { id, title, agentName } = record
  const shown = quoteSubmission(record)
  return [
    'REVIEW REQUEST — you must make a review decision now.',
    `Submission to review: "${title}"`,
    `Author: ${agentName}`,
    `Delivery ID: ${id}`,
    ...(shown ? [`Content:\n${shown}`] : []),
    `Required action: call review_delivery (or tarvio_review_delivery in CLI) with deliveryId "${id}" and decision approve, reject, or pass_through.`,
    'Do not publish a delivery, send a user message, notify the user, or submit a new review item from this run. The only correct output is the review_delivery decision. If you reject, include concrete feedback for the original author.',
  ].join('\n\n')
}
