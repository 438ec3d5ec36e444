/** What models are told of the tools with which agents deliver and review work. */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

export const DELIVERY_TOOL_DEFINITIONS = {
  publish_delivery: {
    description:
      "Publish a finished work product or delivery-thread reply to the user's Delivery Inbox. Treat it like a work email: clear subject, concrete outcome, recommendation/decision, open questions, and next action when relevant. Call this ONLY when there is a real result or reply worth surfacing. Worker-tier agents auto-route through the review chain (Manager → Chief → Executive); pass direct:true to bypass review and go straight to the inbox.",
    parameters: {
      title: { type: 'string', description: 'One-line headline. Shows up bold at the top of the delivery card.' },
      summary: {
        type: 'string',
        description:
          'The body of the delivery. Markdown supported. Keep focused on the outcome — skip the play-by-play.',
      },
      direct: {
        type: 'boolean',
        description:
          "When true, skip the review chain and post straight to the user's inbox. Default: workers route up; managers/chiefs/executives always direct.",
      },
    },
    required: ['title', 'summary'],
  },
  submit_for_review: {
    description:
      'Route a finished work product up the review chain. Worker-tier: starts at your Manager. Manager-tier: routes to Chief. Chief-tier: routes to Executive. Executive-tier: posts directly to the user inbox. Empty seats above are skipped.',
    parameters: {
      title: { type: 'string', description: 'One-line headline.' },
      summary: { type: 'string', description: 'The body of the submission. Markdown supported.' },
    },
    required: ['title', 'summary'],
  },
  review_delivery: {
    description:
      'Approve, reject, or pass-through a submission queued for your review. Approve advances up the chain; reject sends the delivery back to the original author with feedback (they re-run immediately); pass_through forwards without your review.',
    parameters: {
      deliveryId: { type: 'string', description: 'The delivery id (from your incoming review queue).' },
      decision: { type: 'string', enum: ['approve', 'reject', 'pass_through'] },
      feedback: { type: 'string', description: 'Required for reject; describes what the author needs to fix.' },
    },
    required: ['deliveryId', 'decision'],
  },
} satisfies AgentToolDefinitions
