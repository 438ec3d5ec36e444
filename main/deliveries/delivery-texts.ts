/**
 * Deliveries read like work mail: a subject and a concrete result, not what an agent is about to do, and nothing of the app's
 * own routing.
 */
import type { DeliveryAttachment, DeliveryRecord } from '../../window-bridge/deliveries.ts'
import { oneLine } from '../../window-bridge/one-line.ts'
import {
  PUBLIC_INTERNAL_ANSWER,
  type PublicTextRules,
  sanitizePublicAssistantText,
} from '../../window-bridge/public-text.ts'
import type { RunSource } from '../agents/runtime/run-source.ts'
import { quoted, withoutMessageHeads } from '../model-text/quoted.ts'

const UNTITLED = 'Task completed'
const MIN_RESULT_LENGTH = 60
const MAX_NARRATION_SHARE = 0.5
const DEFAULT_THREAD_LIMIT = 12
const MAX_THREAD_LIMIT = 20

const BULLET = /^[`*\-•·\d.)\s]+/
const LIST_ITEM = /^\s*([-*•·]|\d+[.)])\s/
const PLANS =
  /^(I'll|I will|I'm going to|I am going to|Let me|Let's(?! Encrypt)|(First|Next),?\s+I'll|First,?\s+let me|(Then|Now)\s+I'll|Now\s+let me|I should|I need to|I'm now|I am now|I'm about to|I am about to)\b/i
const PROGRESS =
  /^(Writing|Creating|Checking|Reading|Verifying|Validating|Quick validation pass|Doing a quick|Choosing|Pulling|Narrowing|Selecting|Looking for|Picking|Inspecting|Saving|Opening|Browsing|Searching|Drafting|Preparing|Finalizing)\b/i
/** "Opening balance: EUR 1,240.50" is a result, an address or a time is none. */
const FIGURE = /^(?:(?!:[*_]*\s).)*:[*_]*\s.*\d/

export function splitDeliveryTitle(text: string | undefined): { title: string; body: string } {
  const trimmed = text?.trim() ?? ''
  const end = trimmed.indexOf('\n')
  if (end < 0) return { title: trimmed || UNTITLED, body: '' }
  return { title: trimmed.slice(0, end).trim() || UNTITLED, body: trimmed.slice(end + 1).trim() }
}

function isNarrationLine(line: string): boolean {
  const text = line.trim().replace(BULLET, '').trim()
  return PLANS.test(text) || (PROGRESS.test(text) && !FIGURE.test(text))
}

/** Where the plans end. What sounds like one behind that belongs to the result, which may be a letter or a list of tasks. */
function findResult(lines: string[]): number {
  let start = lines.findIndex((line) => line.trim() && !isNarrationLine(line))
  if (start < 0) return lines.length
  while (LIST_ITEM.test(lines[start]!) && LIST_ITEM.test(lines[start - 1] ?? '')) start--
  return start
}

/** null when nothing is left that is worth telling. */
export function cleanDeliverySummary(text: string, rules: PublicTextRules): string | null {
  const lines = text.replaceAll('\r\n', '\n').split('\n')
  const start = findResult(lines)
  const cleaned = lines
    .slice(start)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  const countFilled = (some: string[]) => some.filter((line) => line.trim()).length
  const share = countFilled(lines.slice(0, start)) / countFilled(lines)
  if (!cleaned || (share >= MAX_NARRATION_SHARE && cleaned.length < MIN_RESULT_LENGTH)) return null
  const shown = sanitizePublicAssistantText(cleaned, rules).trim()
  return shown && shown !== PUBLIC_INTERNAL_ANSWER ? shown : null
}

/** The same for a text whose first line is its title. */
export function sanitizeDeliveryContent(text: string, rules: PublicTextRules): string | null {
  const trimmed = text.trim()
  if (!trimmed) return null
  const end = trimmed.indexOf('\n')
  if (end < 0) return cleanDeliverySummary(trimmed, rules)
  const firstLine = trimmed.slice(0, end).trim()
  const title = cleanDeliverySummary(firstLine, rules)
  const rest = cleanDeliverySummary(trimmed.slice(end + 1), rules)
  if (rest === null) return title
  return title === null || isNarrationLine(firstLine) ? rest : `${title}\n${rest}`
}

/** Whoever has written to an agent waits for an answer, and "I'll do that" may be all of it. */
export function cleanThreadReply(text: string, rules: PublicTextRules): string {
  return sanitizeDeliveryContent(text, rules) ?? sanitizePublicAssistantText(text.trim(), rules)
}

export function cleanThreadSubject(title: string): string {
  const trimmed = title.trim()
  return trimmed.replace(/^(re|fwd?)\s*:\s*/i, '').trim() || trimmed || 'Delivery thread'
}

type ThreadRecord = Pick<
  DeliveryRecord,
  'id' | 'sender' | 'agentName' | 'title' | 'body' | 'content' | 'timestamp' | 'attachments'
>

/** What was said in a thread, for a model. */
export function formatDeliveryThread(
  records: readonly ThreadRecord[],
  { limit = DEFAULT_THREAD_LIMIT, excludeId }: { limit?: number; excludeId?: string } = {},
): string {
  const shown = records
    .filter(({ id }) => id !== excludeId)
    .toSorted((one, other) => one.timestamp - other.timestamp)
    .slice(-Math.min(Math.max(limit, 1), MAX_THREAD_LIMIT))
  if (shown.length === 0) return '(no prior thread messages)'
  return shown
    .map(({ id, sender, agentName, title, body, content, timestamp, attachments }) => {
      const speaker = sender === 'user' ? 'User' : agentName || 'Agent'
      const text = body?.trim() ? `${title.trim()}\n${body.trim()}` : content?.trim() || title
      const head = `[${new Date(timestamp).toISOString()}] ${speaker} (${sender ?? 'agent'}, deliveryId=${id}):`
      return [head, withoutMessageHeads(text), ...describeAttachments(attachments)].join('\n')
    })
    .join('\n\n---\n\n')
}

/** With their paths, under which the agent's tools find them. */
function describeAttachments(attachments: DeliveryAttachment[] = []): string[] {
  if (attachments.length === 0) return []
  const files = attachments.map(({ name, mimeType, storagePath }) => `- ${oneLine(name)} (${mimeType}): ${storagePath}`)
  return ['Attached files:', ...files]
}

type ThreadPrompt = { thread: ThreadRecord[]; current: DeliveryRecord; userBody: string; isReply: boolean }

/** The task of the run that answers the user's message in a thread. */
export function buildDeliveryThreadPrompt({ thread, current, userBody, isReply }: ThreadPrompt): string {
  const subject = cleanThreadSubject(current.title || 'Delivery thread')
  return [
    'You are continuing a delivery thread. Treat it like a work email thread: read the prior messages, answer the latest user message, and preserve continuity.',
    '',
    `Subject: ${subject}`,
    `Thread id: ${current.threadId || current.id}`,
    `Current user delivery id: ${current.id}`,
    '',
    'Prior thread messages:',
    quoted('delivery_thread', formatDeliveryThread(thread, { excludeId: current.id })),
    '',
    '---',
    '',
    `Latest user message${isReply ? ` in reply to "${subject}"` : ''}:`,
    userBody.trim() || current.content.trim(),
    ...describeAttachments(current.attachments),
    '',
    'Reply in the same delivery thread. Use a useful subject line and a body that sounds like a real work update, not a generic completion notice.',
  ].join('\n')
}

/** What the user has said in such a task; any other task as it is. */
export function latestMessageIn(task: string): string {
  if (!task.startsWith('You are continuing a delivery thread.')) return task
  return /^.*\n---\n\nLatest user message[^\n]*:\n(.*)\n\n/s.exec(task)?.[1] ?? task
}

/** How a coding CLI has to end a run that answers in a thread. */
export function buildDeliveryThreadReplyRule(
  parent: { id: string; threadId: string },
  records: readonly ThreadRecord[],
): string {
  return `## Delivery thread reply - HARD RULE
You are responding inside a persistent delivery thread, like an email/work memo thread. This is not agent chat, and it is not a one-off task card.

Thread id: ${parent.threadId}
Parent delivery id: ${parent.id}

Thread history:
${quoted('delivery_thread', formatDeliveryThread(records))}

Hard rules:
  - Answer the user's latest message in this thread. Do not ignore prior context.
  - Call \`publish_delivery\` for the reply, or make your final assistant message the exact delivery reply body.
  - The reply must read like a useful work email: clear subject/title, concrete answer, decisions or changes, open questions, and next action when relevant.
  - Do NOT say "I finished" as the whole message. Do NOT narrate your plan. Do NOT dump internal tool chatter.
  - If the user corrected you, acknowledge the correction and revise the answer.
  - If the user asked you to ask another agent or move the discussion to a channel, use the appropriate tool/channel path and summarize what happened back into this thread.
  - If no action is needed, send a short substantive acknowledgement that closes the loop.
  - Maintain the thread's operating state in your reply when relevant: decisions made, unresolved questions, blockers, and who owns the next action.`
}

/** How an agent is to write what it delivers. */
const DELIVERY_OUTPUT_STYLE = `## Delivery output style
This run may become a delivery in the user's inbox. Treat deliveries like work email, not status-card filler.

Write the final result in this shape when applicable:
  - Clear one-line subject/title as the first line.
  - What changed / what I found.
  - Recommendation or decision.
  - Open questions or blockers.
  - Next action, if there is one.
  - Owner/recipient of the next action when someone specific is responsible.

Hard rules:
  - Do NOT narrate your plan ("I'll search", "Let me check", "I'm going to").
  - Do NOT publish "Task completed" with a vague summary.
  - Do NOT send a delivery when nothing materially changed; end silently instead.
  - Include concrete details, links, files, or artifacts when they are the point of the work.`

/** Runs that other agents cause are many, so only what the agent itself hands in is delivered. */
const HAND_IN = `
  - Your last words in this run reach nobody. When you have a result for the user, call \`publish_delivery\` with it.`

/** What nobody has asked for at that moment. */
export const AUTOMATED: RunSource[] = ['cron', 'catch_up', 'heartbeat', 'webhook', 'file_watch']
/** Models can't end without a word, and "No new mail since the last run." would be delivered each half hour. */
const STAY_SILENT = `
  - To end silently, answer exactly "Nothing to report.": that is not delivered.`

export function buildDeliveryOutputStyle(source: RunSource): string {
  const isCausedByAgent = source === 'agent_completion' || source === 'agent_message'
  return DELIVERY_OUTPUT_STYLE + (isCausedByAgent ? HAND_IN : AUTOMATED.includes(source) ? STAY_SILENT : '')
}
