/** An agent's work goes up the organisation, from reviewer to reviewer, before it reaches the user. */
import type { OrgRole } from '../../../../window-bridge/org-positions.ts'
import { cutText } from '../../../cut-text.ts'
import { isBuilt } from '../../../not-built-yet.ts'
import type { AgentParts } from './agent-parts.ts'
import type { AgentRun } from './agent-run.ts'
import type { DeliveryDecision, DeliveryReviewResult, ReviewHooks } from './reviews.ts'
import { type AgentToolResult, toolTextResult } from './tools/agent-tool.ts'

const SHOWN_OF_DELIVERY = 2_000

export class ReviewSubmission {
  readonly #run: AgentRun
  readonly #parts: AgentParts

  constructor(run: AgentRun, parts: AgentParts) {
    this.#run = run
    this.#parts = parts
  }

  submitForReview(title: string, body: string): AgentToolResult {
    const { agent, services, reports } = this.#parts
    const { deliveryStore, reviewChain } = services
    const { id: agentId, name: agentName, color, orgId } = agent.config
    const content = `${title}\n${body}`
    const parent = this.#run.replyToDelivery
    const submitted = deliveryStore.append({
      agentId,
      agentName,
      color,
      content,
      ...(parent && { parentDeliveryId: parent.id, threadId: parent.threadId }),
      orgId: orgId || 'default-org',
      reviewState: 'pending',
      reviewChain: [],
    })
    const { id } = submitted
    const reviewer = reviewChain.requestReview({ deliveryId: id, authorAgentId: agentId }, this.#hooks)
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
    agent.hooks.onDeliveryPublished(updated ?? submitted)
    reports.sendActivity({ type: 'delivery', content: cutText(content, SHOWN_OF_DELIVERY) })
    return toolTextResult(
      `Submitted for review, but every seat above is empty — auto-approved and posted to the user inbox (id: ${id}).`,
    )
  }

  routeDeliveryUpChain(deliveryId: string, decision: DeliveryDecision, feedback?: string): DeliveryReviewResult {
    const { agent, services } = this.#parts
    const review = { deliveryId, decision, feedback, actorAgentId: agent.config.id }
    const result = services.reviewChain.decideReview(review, this.#hooks)
    if (result.ok && (result.finalized || result.record.reviewState === 'rejected')) {
      agent.hooks.onDeliveryPublished(result.record)
    }
    return result
  }

  deriveSelfRole(): OrgRole {
    const { agent, services } = this.#parts
    return isBuilt(services.orgChart) ? services.orgChart.resolveOrgRole(agent.config.id) : 'agent'
  }

  get #hooks(): ReviewHooks {
    return { wakeAgent: this.#parts.agent.hooks.wakeAgent, externalContext: this.#run.externalContext }
  }
}
