/** Sends finished work of agents into the review chain, and sees to it that whoever is asked decides. */
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import type { OrgRole } from '../../window-bridge/org-positions.ts'
import { isNumber, isText } from '../../window-bridge/shapes.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import type { RunJob } from '../agents/manager/queue/run-job.ts'
import type { AgentRunResult } from '../agents/runtime/run/run-options.ts'
import { quoted } from '../model-text/quoted.ts'
import type { DeliveryStore } from './delivery-store.ts'
import type { ReviewChain, ReviewHooks } from './review-chain.ts'

const MAX_CONTENT_LENGTH = 12_000
const MAX_QUOTED_OUTPUT_LENGTH = 2_000
const CORRECTION_PRIORITY = 10

export type TellActivity = (
  agentId: string,
  type: 'delivery' | 'error',
  content: string,
  activityIcons?: unknown[],
) => void

type Dependencies = {
  deliveryStore: DeliveryStore
  reviewChain: ReviewChain
  resolveOrgRole: (agentId: string) => OrgRole
  agentManager: () => Pick<AgentManager, 'executeAgent' | 'wakeAgentFromIpc' | 'upstreamRuns' | 'agents' | 'tellUser'>
  tellActivity: TellActivity
  log: (message: string) => void
}

export class ReviewRouting {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** For decisions that are taken outside a run of an agent. */
  hooksFor(authorId: string): ReviewHooks {
    const { wakeAgentFromIpc, upstreamRuns } = this.#dependencies.agentManager()
    return { wakeAgent: wakeAgentFromIpc, externalContext: upstreamRuns.getMostRecentExternalContext(authorId) }
  }

  /** Only work of those at the foot of the chart is reviewed, and only where a seat above them is filled. */
  routeDeliveryThroughReview(record: DeliveryRecord): { isWaiting: boolean; record: DeliveryRecord } {
    const { deliveryStore, reviewChain, resolveOrgRole, agentManager } = this.#dependencies
    const { id, agentId, direct } = record
    if (direct || !agentManager().agents.get(agentId) || resolveOrgRole(agentId) !== 'agent') {
      return { isWaiting: false, record }
    }
    // First, since a reviewer may decide at once, and nobody is to read it before.
    deliveryStore.updateReviewState(id, { reviewState: 'pending', currentReviewerAgentId: null, nextRoleInChain: null })
    const reviewer = reviewChain.requestReview({ deliveryId: id, authorAgentId: agentId }, this.hooksFor(agentId))
    const updated = deliveryStore.updateReviewState(id, {
      reviewState: reviewer ? 'pending' : 'approved',
      currentReviewerAgentId: reviewer?.reviewerAgentId ?? null,
      nextRoleInChain: reviewer?.role ?? null,
    })
    return { isWaiting: reviewer !== null, record: updated ?? record }
  }

  /** Called at the end of a reviewer's run. It is asked once more; after that, or when the run was not done, the user decides. */
  async ensureReviewRequestMadeDecision(agentId: string, job: RunJob, result: AgentRunResult | null): Promise<void> {
    const { deliveryStore, agentManager, tellActivity, log } = this.#dependencies
    const { reviewDeliveryId, reviewEnforcementAttempt: attempt } = job.metadata ?? {}
    if (job.source !== 'review_request' || !isText(reviewDeliveryId) || !reviewDeliveryId.trim()) return
    await null // an agent may just be deleted, and then its reviews are handed over
    if (agentManager().agents.get(agentId)?.isClosed !== false) return
    const record = deliveryStore.getById(reviewDeliveryId.trim())
    if (record?.reviewState !== 'pending' || record.currentReviewerAgentId !== agentId) return
    const attempts = isNumber(attempt) && Number.isFinite(attempt) ? attempt : 0
    if (attempts >= 1 || !result) {
      tellActivity(agentId, 'error', `Review still pending after reviewer run: ${record.title}`)
      agentManager().tellUser(agentId, askToDecide('I have not decided', record))
      return
    }
    const { externalContext } = job
    const metadata = {
      ...job.metadata,
      reviewDeliveryId: record.id,
      reviewEnforcementAttempt: attempts + 1,
      originalReviewRunId: job.id,
      ...(externalContext && { externalContext }),
    }
    // Not waited for: it runs in the queue of this very agent.
    agentManager()
      .executeAgent(agentId, buildReviewDecisionCorrection(record, result.output), {
        source: 'review_request',
        priority: CORRECTION_PRIORITY,
        metadata,
        ...(externalContext && { externalContext }),
      })
      .catch((error) => log(`[review-chain] Failed to re-wake reviewer ${agentId}: ${error}`))
  }

  /** Called before a reviewer is deleted. The authors tell the user, unless they are deleted together with it. */
  async handOverReviews(reviewerId: string): Promise<void> {
    const { deliveryStore, agentManager } = this.#dependencies
    const name = agentManager().agents.get(reviewerId)?.config.name ?? reviewerId
    await null
    const waiting = deliveryStore
      .list({ archived: false, limit: Number.POSITIVE_INFINITY })
      .filter(
        ({ reviewState, currentReviewerAgentId }) => reviewState === 'pending' && currentReviewerAgentId === reviewerId,
      )
    for (const record of waiting) {
      agentManager().tellUser(record.agentId, askToDecide(`${name} was deleted before it decided`, record))
    }
  }
}

function askToDecide(reason: string, { title }: DeliveryRecord): string {
  const name = title.replace(/^#+\s*/, '') // most reports begin with a heading
  return `${reason} on "${name}". Please do it in Deliveries, under Submissions.`
}

function buildReviewDecisionCorrection({ id, title, body, content }: DeliveryRecord, previousOutput: string): string {
  const text = (body.trim() || content.trim()).slice(0, MAX_CONTENT_LENGTH)
  const previous = previousOutput.trim().slice(0, MAX_QUOTED_OUTPUT_LENGTH)
  return [
    'REVIEW REQUIRED — your previous review run ended without recording a decision.',
    'You must call review_delivery now. Do not write prose, publish a delivery, notify the user, or submit a new review item.',
    `Delivery ID: ${id}`,
    `Submission: "${title}"`,
    ...(text ? [`Content:\n${quoted('submission', text)}`] : []),
    previous
      ? `Your previous output did not move the review chain:\n${previous}`
      : 'Your previous run produced no review decision.',
    `Required action: call review_delivery with deliveryId "${id}" and decision approve, reject, or pass_through. If rejecting, include concrete feedback for the original author.`,
  ].join('\n\n')
}
