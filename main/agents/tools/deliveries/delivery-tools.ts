/** Agents hand in their finished work, and those who sit above them judge it. */
import { cleanDeliverySummary } from '../../../deliveries/delivery-texts.ts'
import type { OutputRouting } from '../../../deliveries/output-routing.ts'
import { reportRules } from '../../report-rules.ts'
import type { DeliveryDecision } from '../../runtime/run/reviews.ts'
import { toolErrorResult } from '../../runtime/run/tools/agent-tool.ts'
import type { ToolSetting } from '../../runtime/run/tools/tool-setting.ts'
import type { RunSource } from '../../runtime/run-source.ts'
import type { AgentToolExecutors } from '../agent-tool-executor.ts'
import { tellingFailures } from '../telling-failures.ts'

const CHANNEL_SOURCES: RunSource[] = ['channel_mention', 'channel_deliberation', 'task_checkin']
/** They say that nothing has happened. */
const NO_OP_DELIVERY_TITLES = new Set([
  'no response requested',
  'no response needed',
  'no update',
  'no updates',
  'nothing to report',
  'nothing to add',
  'no action needed',
  'no new information',
  'no new info',
  'no news',
  'no output',
  'noop',
  'no-op',
  'acknowledged',
  '(no response)',
])

type Work = { title: string; summary: string; direct?: boolean }
type Review = { deliveryId: string; decision: DeliveryDecision; feedback?: string }

export function createDeliveryTools({
  agentDeliveries,
}: {
  agentDeliveries: Pick<OutputRouting, 'notePublishedByAgent'>
}) {
  /** Without this note the last words of the run would be delivered as well. */
  const noteDelivered = ({ parts }: ToolSetting) => agentDeliveries.notePublishedByAgent(parts.agent.config.id)
  const submit = (setting: ToolSetting, title: string, body: string) => {
    const answer = setting.reviews.submitForReview(title, body)
    noteDelivered(setting)
    return answer
  }

  return {
    publish_delivery: tellingFailures((params, setting) => {
      const { title, summary, direct } = params as Work
      const { source } = setting.run.context
      if (source === 'review_request') {
        return toolErrorResult(
          'publish_delivery is not available during review requests. You are reviewing an existing submission, so call review_delivery with approve, reject, or pass_through.',
        )
      }
      if (CHANNEL_SOURCES.includes(source)) {
        return toolErrorResult(
          'publish_delivery is not available during channel-context runs. Your channel post (post_to_channel / reply_in_channel_thread) IS the deliverable. If the work is truly complete, call clear_active_task with an optional completionMessage instead.',
        )
      }
      const headline = title.trim()
      if (!headline) return toolErrorResult('publish_delivery: title is required.')
      if (!summary.trim()) {
        return toolErrorResult('publish_delivery: summary is required. Use message_main for short alerts instead.')
      }
      if (isNoOpTitle(headline)) {
        return toolErrorResult(
          `publish_delivery: "${headline}" is a no-op title — don't publish a delivery just to say nothing happened. If you genuinely have nothing to surface, end the run silently. If there's a real result, use a descriptive title.`,
        )
      }
      const body = cleanDeliverySummary(summary.trim(), rulesOf(setting))
      if (!body) {
        return toolErrorResult(
          'publish_delivery: summary was only planning narration ("I\'ll do X" / "Let me check Y"). Re-call with the actual result of your work.',
        )
      }
      if (!direct && setting.reviews.deriveSelfRole() === 'agent') return submit(setting, headline, body)
      const { id } = setting.reviews.publishDelivery(headline, body, direct === true)
      noteDelivered(setting)
      return `Delivery published (id: ${id}). Title: "${headline}".`
    }),

    submit_for_review: tellingFailures((params, setting) => {
      const { title, summary } = params as Work
      if (setting.run.context.source === 'review_request') {
        return toolErrorResult(
          'submit_for_review is not available during review requests. Call review_delivery for the delivery you were assigned.',
        )
      }
      if (!title.trim()) return toolErrorResult('submit_for_review: title is required.')
      if (!summary.trim()) return toolErrorResult('submit_for_review: summary is required.')
      const body = cleanDeliverySummary(summary.trim(), rulesOf(setting)) ?? summary.trim()
      return submit(setting, title.trim(), body)
    }),

    review_delivery: tellingFailures((params, { reviews }) => {
      const { deliveryId, decision, feedback } = params as Review
      if (!deliveryId.trim()) return toolErrorResult('review_delivery: deliveryId is required.')
      if (decision === 'reject' && !feedback?.trim()) {
        return toolErrorResult('review_delivery: reject requires feedback explaining what the author needs to fix.')
      }
      const result = reviews.routeDeliveryUpChain(deliveryId.trim(), decision, feedback)
      if (!result.ok) return toolErrorResult(result.error)
      if (decision === 'reject') return 'Decision recorded (reject). The delivery went back to its author.'
      return result.finalized
        ? `Decision recorded (${decision}). The delivery has been approved up the entire chain and posted to the user's inbox.`
        : `Decision recorded (${decision}). Routed to the next reviewer.`
    }),
  } satisfies AgentToolExecutors
}

const rulesOf = ({ parts, run }: ToolSetting) => reportRules(parts.agent.config, run.task)

function isNoOpTitle(title: string): boolean {
  const words = title.toLowerCase().replace(/(?<![.!])[.!]+$/, '')
  return NO_OP_DELIVERY_TITLES.has(words.trim())
}
