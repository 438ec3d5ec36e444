/** What the inbox and the submissions view ask of the deliveries. */
import type { DeliveryAttachment, DeliveryRecord } from './deliveries.ts'
import type { Result } from './result.ts'

export type DeliveryFilter = { archived?: boolean; agentId?: string; orgId?: string; limit?: number }
/** The page passes the delivery's current reviewer as the actor: the user decides in its place. */
export type UserReview = { deliveryId: string; actorAgentId: string; feedback?: string }
export type ReviewOutcome = { ok: true; record: DeliveryRecord; finalized: boolean } | { ok: false; error: string }
export type DeliveryReadStateChange = { agentId: string; deliveryIds: string[] }

/** A message of the user to an agent. A reply and a forwarded delivery name what they follow. */
export type ComposedDelivery = {
  draftId: string
  title: string
  body: string
  toAgentId: string
  toAgentName?: string
  color?: string
  parentDeliveryId?: string
  threadId?: string
}
export type AttachedFile = { name: string; mimeType?: string; buffer: Uint8Array }

/** An owner is a delivery, or a draft: a message that is still being written, whose id begins with "draft:". */
export type AttachmentRequests = {
  'dori:delivery-attach-add': (ownerId: string, file: AttachedFile) => Result<{ attachment: DeliveryAttachment }>
  'dori:delivery-attach-remove': (ownerId: string, attachmentId: string) => Result
  'dori:delivery-attach-list-for': (ownerId: string) => DeliveryAttachment[]
  'dori:delivery-attach-read': (ownerId: string, attachmentId: string) => Result<{ buffer: Uint8Array }>
  'dori:delivery-attach-thumbnail': (ownerId: string, attachmentId: string) => Result<{ buffer: Uint8Array }>
  'dori:delivery-attach-save-as': (
    ownerId: string,
    attachmentId: string,
    suggestedName: string,
  ) => Result<{ path: string }> | { ok: false; canceled: true }
  /** Rejects when the files together are larger than any message may be. */
  'dori:delivery-compose-pick-files': () => AttachedFile[] | null
  'dori:delivery-attach-clone-from': (forward: {
    sourceDeliveryId: string
    draftId: string
  }) => Result<{ attachments: DeliveryAttachment[] }>
  'dori:delivery-compose-send': (message: ComposedDelivery) => Result<{ id: string }>
}

export type DeliveryRequests = AttachmentRequests & {
  'dori:list-deliveries': (filter?: DeliveryFilter) => DeliveryRecord[]
  'dori:delivery-list-thread': (threadId: string) => DeliveryRecord[]
  'dori:list-pending-reviews': (filter?: { orgId?: string; reviewerAgentId?: string }) => DeliveryRecord[]
  'dori:archive-delivery': (id: string) => DeliveryRecord | null
  'dori:unarchive-delivery': (id: string) => DeliveryRecord | null
  'dori:archive-deliveries-bulk': (ids?: string[]) => number
  'dori:unarchive-deliveries-bulk': (ids?: string[]) => number
  'dori:star-delivery': (id: string, starred: boolean) => DeliveryRecord | null
  'dori:mark-delivery-read': (id: string) => DeliveryRecord | null
  'dori:mark-all-deliveries-read-for-agent': (agentId: string) => string[]
  'dori:mark-delivery-agent-read': (id: string) => DeliveryRecord | null
  'dori:dismiss-delivery': (id: string) => DeliveryRecord | null
  'dori:dismiss-deliveries-by-thread': (threadId: string) => { ok: boolean; count: number }
  'dori:delete-delivery': (id: string) => boolean
  'dori:review-delivery-approve': (review: UserReview) => ReviewOutcome
  'dori:review-delivery-reject': (review: UserReview) => ReviewOutcome
  'dori:review-delivery-pass-through': (review: UserReview) => ReviewOutcome
}
export type DeliveryPushes = {
  'dori:delivery-read-state-changed': [change: DeliveryReadStateChange]
}
