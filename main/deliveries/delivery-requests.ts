/** Answers what the inbox and the submissions view ask. */
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import type { DeliveryReadStateChange, ReviewOutcome, UserReview } from '../../window-bridge/delivery-requests.ts'
import type { PushToPages } from '../../window-bridge/messages.ts'
import { isText } from '../../window-bridge/shapes.ts'
import type { AgentManager } from '../agents/manager/agent-manager.ts'
import type { AnswerRequest } from '../app/page-calls.ts'
import type { TarvioEngine } from '../engine/index.ts'
import type { DeliveryAttachments } from './attachments/delivery-attachments.ts'
import { DEFAULT_LIMIT } from './delivery-store.ts'
import { reviewDeliveryAndDispatch } from './review-and-dispatch.ts'

/**
 * Registers the handlers behind the pages' delivery calls, most of which end in a call on the
 * delivery store. The inbox is read from the store in full width, then filtered, cut to the asked
 * length and given the agents' present names. Changes go to the store, which answers with what it
 * changed; marking as read is also broadcast to the windows, and a deletion also reaches the agent
 * and the attachments. The three review decisions share one path into the review dispatcher.
 */
const WHOLE_INBOX = 5_000

/**
 * Derived from the second parameter of the function itself, so that a dependency added there is
 * demanded here by the compiler.
 */
type ReviewDependencies = Parameters<typeof reviewDeliveryAndDispatch>[1]
type Dependencies = Pick<ReviewDependencies, 'deliveryStore'> & {
  deliveryAttachments: Pick<DeliveryAttachments, 'deleteAllAttachments'>
  agentManager: Pick<AgentManager, 'agents' | 'broadcastStatus' | 'forgetUserDeliveryMessage'>
  tarvioEngine: Pick<TarvioEngine, 'getActiveOrgIdHint'>
  broadcastToWindows: PushToPages
}

export function answerDeliveryRequests(answer: AnswerRequest, dependencies: Dependencies): void {
  const { deliveryStore: store, deliveryAttachments, agentManager, tarvioEngine, broadcastToWindows } = dependencies
  const tellRead = (change: DeliveryReadStateChange) => {
    if (change.deliveryIds.length > 0) broadcastToWindows('dori:delivery-read-state-changed', change)
  }

  /** Under one name on every page, whatever the agent was called when it delivered. */
  const withNameOfToday = (record: DeliveryRecord): DeliveryRecord => {
    // The stored name stays when the agent is gone or has no name. The copy matters: the record
    // belongs to the store's memory, and a name set on it would reach the file with a later change
    // of that record.
    const name = agentManager.agents.get(record.agentId)?.config.name
    return name && name !== record.agentName ? { ...record, agentName: name } : record
  }

  answer('dori:list-deliveries', (filter) => {
    // The store skips a condition only when it is undefined. A null agentId would be compared with
    // each record and match none.
    const given = Object.entries(filter ?? {}).filter(([, value]) => value !== null)
    // Without an organisation in the filter the engine's hint decides; without a hint the list
    // covers all organisations.
    const orgId = filter?.orgId ?? tarvioEngine.getActiveOrgIdHint() ?? undefined
    // The limit stands behind the spread to override the page's own. With a page limit of 20
    // applied in the store, 15 pending ones among those 20 would leave only 5 to show.
    const mail = store.list({ ...Object.fromEntries(given), orgId, limit: WHOLE_INBOX }).filter(isInInbox)
    // What is not shown takes no place in the list: mail that the user keeps would go as soon as enough has come after it.
    const shown = filter?.archived === false ? withoutDismissed(mail) : mail
    return shown.slice(0, filter?.limit ?? DEFAULT_LIMIT).map(withNameOfToday)
  })
  answer('dori:delivery-list-thread', (threadId) =>
    isThreadId(threadId) ? store.listByThreadId(threadId).map(withNameOfToday) : [],
  )
  // An empty reviewer id counts as no condition. Without an organisation in the filter, all of
  // them are searched.
  answer('dori:list-pending-reviews', (filter) =>
    store
      .list({ archived: false, limit: WHOLE_INBOX, orgId: filter?.orgId ?? undefined })
      .filter(
        ({ reviewState, currentReviewerAgentId }) =>
          reviewState === 'pending' && (!filter?.reviewerAgentId || currentReviewerAgentId === filter.reviewerAgentId),
      )
      .map(withNameOfToday),
  )

  answer('dori:archive-delivery', (id) => store.archive(id))
  answer('dori:unarchive-delivery', (id) => store.unarchive(id))
  answer('dori:archive-deliveries-bulk', (ids) => store.archiveMany(ids ?? []))
  answer('dori:unarchive-deliveries-bulk', (ids) => store.unarchiveMany(ids ?? []))
  answer('dori:star-delivery', (id, starred) => store.setStarred(id, starred))
  answer('dori:mark-delivery-read', (id) => {
    const record = store.markRead(id)
    // A record that was read before comes back too and is announced again; an unknown id gives
    // null and is not.
    if (record?.agentId) tellRead({ agentId: record.agentId, deliveryIds: [id] })
    return record
  })
  answer('dori:mark-all-deliveries-read-for-agent', (agentId) => {
    const deliveryIds = store.markAllReadForAgent(agentId)
    tellRead({ agentId, deliveryIds })
    return deliveryIds
  })
  answer('dori:mark-delivery-agent-read', (id) => store.markAgentRead(id))
  answer('dori:dismiss-delivery', (id) => store.userDismiss(id))
  answer('dori:dismiss-deliveries-by-thread', (threadId) =>
    isThreadId(threadId)
      ? { ok: true, count: store.dismissMany(store.listByThreadId(threadId).map(({ id }) => id)) }
      : { ok: false, count: 0 },
  )
  answer('dori:delete-delivery', async (id) => {
    // Looked up before the deletion, as the store can't find the record afterwards.
    const record = store.getById(id)
    const agent = agentManager.agents.get(record?.agentId ?? '')
    const isDeleted = await store.delete(id)
    if (isDeleted && record?.sender === 'user') agentManager.forgetUserDeliveryMessage(record)
    if (agent) agentManager.broadcastStatus(agent) // the pages show how many it has made
    // Only once the record is gone: a delivery that stays keeps its files.
    if (isDeleted) await deliveryAttachments.deleteAllAttachments(id)
    return isDeleted
  })
}

export function answerReviewRequests(answer: AnswerRequest, dependencies: ReviewDependencies): void {
  answer('dori:review-delivery-approve', (review) => decide('approve', review, dependencies))
  answer('dori:review-delivery-reject', (review) => decide('reject', review, dependencies))
  answer('dori:review-delivery-pass-through', (review) => decide('pass_through', review, dependencies))
}

/** A delivery without a thread gives its page nothing to ask for. */
const isThreadId = (value: unknown) => isText(value) && value.trim() !== ''

/** What still waits for a reviewer, or was rejected, is none of the user's mail. */
const isInInbox = ({ reviewState }: DeliveryRecord) => reviewState === undefined || reviewState === 'approved'

/** Threads in which the user has written stay whole: they stand among the sent ones all the same. */
function withoutDismissed(mail: DeliveryRecord[]): DeliveryRecord[] {
  // With a dismissed answer in each of two threads, the one in the thread with a user's message
  // stays and the other goes.
  const sent = new Set(mail.filter(({ sender }) => sender === 'user').map(({ threadId }) => threadId))
  return mail.filter(({ userDismissed, threadId }) => !userDismissed || sent.has(threadId))
}

function decide(
  decision: 'approve' | 'reject' | 'pass_through',
  { deliveryId, actorAgentId, feedback }: UserReview,
  dependencies: ReviewDependencies,
): ReviewOutcome {
  // Feedback is passed on with a rejection only; spreading false adds no field.
  const review = { deliveryId, decision, actorAgentId, isByUser: true, ...(decision === 'reject' && { feedback }) }
  return reviewDeliveryAndDispatch(review, dependencies)
}
