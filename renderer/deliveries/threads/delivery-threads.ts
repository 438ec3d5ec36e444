/** Which deliveries the inbox shows, and how they belong together. */
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import { isText } from '../../../window-bridge/shapes.ts'

export type InboxMode = 'inbox' | 'sent' | 'submissions' | 'history'

export type DeliveryThread = {
  threadId: string
  /** The oldest first. */
  members: DeliveryRecord[]
  latest: DeliveryRecord
  unreadCount: number
}

/** All of them while no organisation is known. */
export function filterDeliveriesForActiveOrg(deliveries: DeliveryRecord[], orgId: string | null): DeliveryRecord[] {
  return orgId ? deliveries.filter((delivery) => (delivery.orgId ?? DEFAULT_ORG_ID) === orgId) : deliveries
}

/** The newest first. */
export function groupIntoThreads(deliveries: DeliveryRecord[]): DeliveryThread[] {
  const membersOf = Map.groupBy(deliveries, ({ threadId, id }) => (isText(threadId) && threadId) || id)
  return [...membersOf]
    .map(([threadId, unsorted]) => {
      const members = unsorted.toSorted((one, other) => one.timestamp - other.timestamp)
      const unreadCount = members.filter(({ read }) => !read).length
      return { threadId, members, latest: members.at(-1)!, unreadCount }
    })
    .sort((one, other) => other.latest.timestamp - one.latest.timestamp)
}

export function threadsOfMode(mode: InboxMode, deliveries: DeliveryRecord[]): DeliveryThread[] {
  const threads = groupIntoThreads(deliveries)
  if (mode === 'history') return threads
  const isShown = ({ sender }: DeliveryRecord) => (sender === 'user') === (mode === 'sent')
  return threads.filter(({ members }) => members.some(isShown))
}

/** The title of an answer, however often it was answered before. */
export function stripThreadPrefix(title: string, kind: 'reply' | 'forward'): string {
  const subject = title.trim().replace(/^(?:(?:re|fwd|fw):\s*)+/i, '')
  return `${kind === 'reply' ? 'Re' : 'Fwd'}: ${subject}`
}

/** Files of earlier versions, and damaged ones, hold records without some of these texts. */
export function withTexts(delivery: DeliveryRecord): DeliveryRecord {
  const { agentId, agentName, title, body, content } = delivery
  if ([agentId, agentName, title, body, content].every(isText)) return delivery
  const asText = (value: unknown) => (isText(value) ? value : '')
  return {
    ...delivery,
    agentId: asText(agentId),
    agentName: asText(agentName) || asText(agentId),
    title: asText(title),
    body: asText(body),
    content: asText(content),
  }
}
