/** What runs need of the organisation: who reviews an agent's work, and how it reaches the user. */
import type { ReviewerRole } from '../../../../window-bridge/deliveries.ts'
import type { OrgRole } from '../../../../window-bridge/org-positions.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import type { AgentConfig } from '../../agent-config.ts'
import type { RunSource } from '../run-source.ts'
import type { AgentRuntimeHooks } from './runtime-hooks.ts'

export type DeliveryDecision = 'approve' | 'reject' | 'pass_through'
export type ReviewState = 'pending' | 'approved' | 'rejected'

export type Delivery = { id: string; threadId: string; content: string; reviewState?: ReviewState }
export type NewDelivery = {
  agentId: string
  agentName: string
  color: string
  content: string
  parentDeliveryId?: string
  threadId?: string
  orgId: string
  reviewState?: ReviewState
  reviewChain?: []
  /** Its author has passed over those who sit above it. */
  direct?: true
}

export interface ReviewedDeliveries {
  append(delivery: NewDelivery): Delivery
  /** null when there is no such delivery. */
  updateReviewState(
    deliveryId: string,
    state: { reviewState: ReviewState; currentReviewerAgentId: string | null; nextRoleInChain: ReviewerRole | null },
  ): Delivery | null
}

export interface DeliveryTexts {
  /** What was said in a thread, for a model. */
  formatThread(threadId: string): string
  /** How a coding CLI has to end a run that answers in a thread. */
  buildThreadReplyRule(parent: { id: string; threadId: string }): string
  /** How an agent is to write what it delivers. */
  buildDeliveryOutputStyle(source: RunSource): string
}

/** How the others of a review are reached. */
export type ReviewHooks = Pick<AgentRuntimeHooks, 'wakeAgent'> & { externalContext: ExternalContext | null }

export interface OrgAwareness {
  /** Who the agent is, where it sits and whom it works with, for its prompt. */
  buildSelfAwarenessPreamble(config: AgentConfig): string
  resolveOrgRole(agentId: string): OrgRole
}

export interface ReviewChain {
  /** Wakes the first who sits above the author. null when nobody does. */
  requestReview(
    review: { deliveryId: string; authorAgentId: string },
    hooks: ReviewHooks,
  ): { reviewerAgentId: string; role: ReviewerRole } | null
  /** Refused to who may not decide on the delivery. */
  decideReview(
    review: { deliveryId: string; decision: DeliveryDecision; feedback?: string; actorAgentId: string },
    hooks: ReviewHooks,
  ): DeliveryReviewResult
}

export type DeliveryReviewResult = { ok: true; finalized: boolean; record: Delivery } | { ok: false; error: string }
