/** How agents in programs of their own hand in their work, and judge what others hand in. */
import type { PushToPages } from '../../window-bridge/messages.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import { readRunTaskOptions } from '../agents/manager/pipeline/read-run-task-options.ts'
import { reportRules } from '../agents/report-rules.ts'
import { cutText } from '../cut-text.ts'
import type { createDeliveries } from '../deliveries/create-deliveries.ts'
import { cleanDeliverySummary } from '../deliveries/delivery-texts.ts'
import { reviewDeliveryAndDispatch } from '../deliveries/review-and-dispatch.ts'
import { type BridgeMethod, bridgeMethod, type Parameters } from './bridge-method.ts'

/**
 * Limits only the text in the activity sent to the windows. The stored delivery and the record
 * handed to the subscriptions keep their full content.
 */
const SHOWN_OF_DELIVERY = 2_000
/**
 * Has to agree with the `enum` of `tarvio_review_delivery`. `as const` gives the decision found in
 * this list its exact type.
 */
const DECISIONS = ['approve', 'reject', 'pass_through'] as const
/**
 * Tells the model what to send instead, since a bare refusal would invite the same call again.
 */
const ONLY_NARRATION =
  'publish_delivery: summary was only planning narration ("I\'ll do X" / "Let me check Y"). Re-call with the actual result of your work.'
const IN_REVIEW =
  'publish_delivery is not available during review requests. Call review_delivery with approve, reject, or pass_through.'

/**
 * Handed on whole to `reviewDeliveryAndDispatch`, so this type has to cover what that function
 * needs as well.
 */
export type DeliveryMethodDependencies = Pick<
  ReturnType<typeof createDeliveries>,
  'deliveryStore' | 'reviewChain' | 'reviewRouting' | 'agentDeliveries'
> & {
  agentManager: AgentManager
  /** The organisation in which the user has asked. */
  getActiveOrgId: () => string | null
  broadcastToWindows: PushToPages
  now: () => number
}

export function createDeliveryMethods(dependencies: DeliveryMethodDependencies) {
  const { agentManager } = dependencies
  /** What the work throws is a sentence for the model. */
  const method =
    (work: (params: Parameters) => Record<string, unknown>): BridgeMethod =>
    async (params) => {
      // Without this wait a call during startup could miss the author among the agents, and
      // `findAuthor` would treat a known agent as a stranger.
      await agentManager.whenLoaded()
      return bridgeMethod(work, (error) => ({ success: false, error }))(params)
    }

  return {
    publish_delivery: method((params) => handlePublishDelivery(params, dependencies)),

    review_delivery: method((params) => {
      // Takes the first spelling that is not blank: an empty `deliveryId` beside `delivery_id:
      // 'd1'` gives `d1`. With none filled in the result is an empty string, which the checks
      // below refuse.
      const text = (...names: string[]) => names.map((name) => params.text(name).trim()).find(Boolean) ?? ''
      const [deliveryId, actorAgentId] = [text('deliveryId', 'delivery_id'), text('actorAgentId', 'actor_agent_id')]
      const decision = DECISIONS.find((known) => known === text('decision'))
      const feedback = params.text('feedback')
      if (!deliveryId) throw new Error('review_delivery: deliveryId is required.')
      if (!actorAgentId) throw new Error('review_delivery: actorAgentId is required.')
      if (!decision) throw new Error('review_delivery: decision must be approve, reject, or pass_through.')
      if (decision === 'reject' && !feedback.trim()) throw new Error('review_delivery: reject requires feedback.')
      const review = { deliveryId, decision, actorAgentId, ...(feedback && { feedback }) }
      const outcome = reviewDeliveryAndDispatch(review, dependencies)
      // A refusal, for example of an agent to whom the delivery is not routed, comes back as a
      // value; throwing it gives the model the same kind of answer as a missing parameter.
      if (!outcome.ok) throw new Error(outcome.error)
      return { success: true, finalized: outcome.finalized, id: outcome.record.id }
    }),
  }
}

/**
 * Every check comes before `append`, so a refused call stores nothing.
 */
function handlePublishDelivery(params: Parameters, dependencies: DeliveryMethodDependencies) {
  const { deliveryStore, reviewRouting, agentDeliveries, agentManager, broadcastToWindows, now } = dependencies
  const [title, summary] = [params.text('title').trim(), params.text('summary').trim()]
  if (!title) throw new Error('publish_delivery: title is required.')
  if (!summary) throw new Error('publish_delivery: summary is required.')
  const { agentId, agentName, color, orgId } = findAuthor(params, dependencies)
  const author = agentManager.agents.get(agentId)
  const run = author?.queue.getActiveRun()
  // What is cut depends on the author and the task of its current run. A summary that was not
  // empty can therefore be empty now, hence the second check.
  const body = cleanDeliverySummary(summary, reportRules(author?.config, run?.task))
  if (!body) throw new Error(ONLY_NARRATION)
  if (run?.source === 'review_request') throw new Error(IN_REVIEW)

  // The user may wait for it in the thread of an earlier delivery.
  const replyTo = run && readRunTaskOptions(run).replyToDelivery
  const place = replyTo && { parentDeliveryId: replyTo.id, threadId: replyTo.threadId }
  // The title becomes the first line, as in "Week 12\nSales: 12". Without an earlier delivery
  // `place` is undefined and adds no fields.
  const appended = deliveryStore.append({ agentId, agentName, color, content: `${title}\n${body}`, orgId, ...place })
  agentDeliveries.notePublishedByAgent(agentId)
  const { isWaiting, record } = reviewRouting.routeDeliveryThroughReview(appended)
  // While a reviewer still has to decide, neither the windows nor the subscribers hear of the
  // delivery from here.
  if (!isWaiting) {
    const content = cutText(record.content, SHOWN_OF_DELIVERY)
    const activity = { agentId, agentName, color, timestamp: now(), type: 'delivery' as const, content }
    broadcastToWindows('tarvio:agent-activity', activity)
    void agentDeliveries.dispatchDeliverySubscriptions(record, 'subscription-dispatch:publish-delivery')
  }
  return { success: true, id: appended.id, title }
}

/** Programs that are no agent of the user deliver under the name that they give. */
function findAuthor(params: Parameters, { agentManager: { agents }, getActiveOrgId }: DeliveryMethodDependencies) {
  const [id, name, color] = [params.text('agent_id'), params.text('agent_name'), params.text('color').trim()]
  // An empty name must match nobody, and upper and lower case count as equal.
  const findByName = (wanted: string) =>
    wanted ? [...agents].find(({ config }) => config.name.toLowerCase() === wanted.toLowerCase()) : undefined
  // `agent_id` may hold a name: "worker" is tried as an id, then as a name, and only then does
  // `agent_name` count.
  const config = (agents.get(id) ?? findByName(id) ?? findByName(name))?.config
  return {
    agentId: config?.id ?? (id || 'mcp-agent'),
    agentName: config?.name ?? (name || 'MCP Agent'),
    color: config?.color || color,
    orgId: (config ? config.orgId : getActiveOrgId()) || DEFAULT_ORG_ID,
  }
}
