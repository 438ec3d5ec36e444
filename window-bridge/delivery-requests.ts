/** What the inbox and the submissions view ask of the deliveries. */
import type { DeliveryRecord } from './deliveries.ts'

export type DeliveryFilter = { archived?: boolean; agentId?: string; orgId?: string; limit?: number }
/** The page passes the delivery's current reviewer as the actor: the user decides in its place. */
export type UserReview = { deliveryId: string; actorAgentId: string; feedback?: string }
export type ReviewOutcome = { ok: true; record: DeliveryRecord; finalized: boolean } | { ok: false; error: string }
export type DeliveryReadStateChange = { agentId: string; deliveryIds: string[] }

export type DeliveryRequests = {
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
