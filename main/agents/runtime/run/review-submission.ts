/** An agent's work goes up the organisation, from reviewer to reviewer, before it reaches the user. */
import type { OrgRole } from '../../../../window-bridge/org-positions.ts'
import { DEFAULT_ORG_ID } from '../../../../window-bridge/organisation.ts'
import { cutText } from '../../../cut-text.ts'
import type { AgentParts } from './agent-parts.ts'
import type { AgentRun } from './agent-run.ts'
import type { Delivery, DeliveryDecision, DeliveryReviewResult, NewDelivery, ReviewHooks } from './reviews.ts'
import { type AgentToolResult, toolTextResult } from './tools/agent-tool.ts'

/**
 * Limits only the copy that goes out as an activity. The stored delivery and the one given to the
 * hook keep their full text.
 */
const SHOWN_OF_DELIVERY = 2_000

/**
 * Each delivery is stored through `#append` first. What needs no reviewer is then announced
 * through `#tellPublished`; what needs one stays unannounced until `routeDeliveryUpChain` gets a
 * decision that ends the review or rejects the work.
 */
export class ReviewSubmission {
  readonly #run: AgentRun
  readonly #parts: AgentParts

  constructor(run: AgentRun, parts: AgentParts) {
    this.#run = run
    this.#parts = parts
  }

  /** It reaches the user at once. `isDirect` says that the agent has asked for that, although others sit above it. */
  publishDelivery(title: string, body: string, isDirect: boolean): Delivery {
    // `direct` is left out when it does not apply, since its type allows `true` and nothing else.
    const delivery = this.#append(title, body, isDirect ? { direct: true } : {})
    this.#tellPublished(delivery)
    return delivery
  }

  submitForReview(title: string, body: string): AgentToolResult {
    const { agent, services } = this.#parts
    const { deliveryStore, reviewChain } = services
    // Stored before a reviewer is sought, because the request needs the delivery's id. It starts
    // as pending, so a reviewer who is woken at once does not find it approved.
    const submitted = this.#append(title, body, { reviewState: 'pending', reviewChain: [] })
    const { id } = submitted
    const reviewer = reviewChain.requestReview({ deliveryId: id, authorAgentId: agent.config.id }, this.#hooks)
    // Without a reviewer the delivery is approved right here, and the two reviewer fields become
    // null.
    const updated = deliveryStore.updateReviewState(id, {
      reviewState: reviewer ? 'pending' : 'approved',
      currentReviewerAgentId: reviewer?.reviewerAgentId ?? null,
      nextRoleInChain: reviewer?.role ?? null,
    })
    if (reviewer) {
      return toolTextResult(
        `Submitted for review (id: ${id}). Routed to ${reviewer.role}: ${reviewer.reviewerAgentId}.`,
      )
    }
    // The update answers null when the delivery is not found. The record from `#append` then
    // stands in, so the user is told all the same.
    this.#tellPublished(updated ?? submitted)
    return toolTextResult(
      `Submitted for review, but every seat above is empty — auto-approved and posted to the user inbox (id: ${id}).`,
    )
  }

  routeDeliveryUpChain(deliveryId: string, decision: DeliveryDecision, feedback?: string): DeliveryReviewResult {
    const { agent, services } = this.#parts
    const review = { deliveryId, decision, feedback, actorAgentId: agent.config.id }
    const result = services.reviewChain.decideReview(review, this.#hooks)
    // An approval that merely passes the work to the next reviewer is not announced. A rejection
    // is, even when the review is not finalized. A refused decision goes back to the caller with
    // its error.
    if (result.ok && (result.finalized || result.record.reviewState === 'rejected')) {
      agent.hooks.onDeliveryPublished(result.record)
    }
    return result
  }

  deriveSelfRole(): OrgRole {
    const { agent, services } = this.#parts
    return services.orgChart.resolveOrgRole(agent.config.id)
  }

  #append(title: string, body: string, review: Pick<NewDelivery, 'direct' | 'reviewState' | 'reviewChain'>): Delivery {
    const { agent, services } = this.#parts
    const { id: agentId, name: agentName, color, orgId } = agent.config
    // When the run answers a delivery, the new one joins that thread. Otherwise both thread fields
    // are absent, not undefined.
    const parent = this.#run.replyToDelivery
    return services.deliveryStore.append({
      agentId,
      agentName,
      color,
      content: `${title}\n${body}`,
      ...(parent && { parentDeliveryId: parent.id, threadId: parent.threadId }),
      orgId: orgId || DEFAULT_ORG_ID,
      ...review,
    })
  }

  #tellPublished(delivery: Delivery) {
    const { agent, reports } = this.#parts
    agent.hooks.onDeliveryPublished(delivery)
    reports.sendActivity({ type: 'delivery', content: cutText(delivery.content, SHOWN_OF_DELIVERY) })
  }

  /**
   * Built anew at each use, so it takes the run's external context as it is at that moment.
   */
  get #hooks(): ReviewHooks {
    return { wakeAgent: this.#parts.agent.hooks.wakeAgent, externalContext: this.#run.externalContext }
  }
}
