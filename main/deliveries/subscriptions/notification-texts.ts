/** What the user is told of a delivery, in the length of a text message. */
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import type { Subscription } from '../../../window-bridge/subscriptions.ts'
import { cutText } from '../../cut-text.ts'
import { quoted } from '../../model-text/quoted.ts'

/**
 * Counts for the content alone: title and body enter the prompt at their full length.
 */
const MAX_CONTENT_LENGTH = 2_000
const MAX_NOTIFICATION_LENGTH = 220
/** Alone in any case, or in capitals before the reasons that many models add. */
const SKIPPED = /^[^\p{L}\p{N}]*(?:SKIP\b|[Ss]kip\W*$)/u

/**
 * Kept in lower case, because they are looked for in text that has been lowered first.
 */
const NO_UPDATE = [
  'no publishable summary',
  'completed without output',
  'not a publishable update',
  'did not have a new update',
]
const WAITS_FOR_USER = /\bwaiting on your input\b/i

type Review = { delivery: DeliveryRecord; subscription: Subscription; agentName: string }
/** null when there is nothing to tell. */
export type ReviewDelivery = (review: Review) => Promise<string | null>

export function createReviewer(askModel: (prompt: string) => Promise<string>): ReviewDelivery {
  return async (review) => {
    const answer = (await askModel(buildReviewerPrompt(review))).trim()
    // An empty answer is a failure and not a skip: null would count as "not worth telling" and
    // move lastFiredAt on, while the throw makes the service record a failure and, unless the mode
    // is "when_important", send the fallback text.
    if (!answer) throw new Error('the model has said nothing')
    return SKIPPED.test(answer) ? null : answer
  }
}

function buildReviewerPrompt({ delivery, subscription, agentName }: Review): string {
  const { title, body, content, reviewState = 'published', reviewChain } = delivery
  const latest = reviewChain?.at(-1)
  const feedback = latest?.feedback ? `: ${latest.feedback}` : ''
  const described = [
    `[title] ${title}`,
    `[body]  ${body}`,
    `Review state: ${reviewState}`,
    latest ? `Latest review: ${latest.role} ${latest.decision}${feedback}` : '',
    content.length > MAX_CONTENT_LENGTH ? `${cutText(content, MAX_CONTENT_LENGTH)}…` : content,
  ]
  // The token asked for here is the one that SKIPPED recognises, so the two change together. A
  // model that answers SKIP for "once" or "always" still gives null; the service then sends the
  // fallback text instead.
  return `You are reviewing an agent delivery on behalf of the user.

User originally asked: "${subscription.userIntent}"

Agent "${agentName}" just finished with this delivery:
${quoted('delivery', described.join('\n'))}

Mode: ${subscription.mode}
- "once" / "always": ALWAYS write a notification.
- "when_important": output the literal token SKIP if this delivery is not material
  to the user's original ask. Otherwise write a notification.
  Treat agent errors as material if the user's intent is monitoring-shaped.

Notifications must be 1-3 sentences, friendly, SMS-length, no preamble, no labels,
in the language in which the user asked.
Output is sent verbatim to the user's phone.`
}

/**
 * Serves as a marker too: the fallback compares a delivery's title with this very sentence, so a
 * changed wording or another agent name makes a failure read like finished work.
 */
export function unfinishedTitle(agentName: string): string {
  return `${agentName} could not finish its work.`
}

/** For when no model can write one. */
export function buildFallbackNotification(delivery: DeliveryRecord, agentName: string): string {
  const { title, body, content, reviewState } = delivery
  if (title === unfinishedTitle(agentName)) return condense(content)
  if (reviewState === 'rejected') return `A reviewer has sent back what ${agentName} had done: ${condense(title)}`
  const all = [title, body, content].join('\n').toLowerCase()
  if (NO_UPDATE.some((words) => all.includes(words)) || WAITS_FOR_USER.test(all)) {
    // The content alone picks the wording. With the phrase only in title or body, the second
    // sentence is used.
    return WAITS_FOR_USER.test(content)
      ? `${agentName} finished, but did not have a new update and appears to be waiting on your input.`
      : `${agentName} finished, but did not have a new update to send.`
  }
  // A text of mere white space condenses to '' and so gives way to the next one.
  const text = condense(body) || condense(title) || condense(content)
  return text ? `${agentName} finished: ${text}` : `${agentName} finished.`
}

function condense(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  // One character is kept back for the ellipsis: 300 letters become 219 and "…", 220 in all.
  return line.length > MAX_NOTIFICATION_LENGTH ? `${cutText(line, MAX_NOTIFICATION_LENGTH - 1).trimEnd()}…` : line
}
