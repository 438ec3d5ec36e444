/** Which deliveries the inbox shows, and how they belong together. */
import type { DeliveryRecord } from '../../../window-bridge/deliveries.ts'
import { DEFAULT_ORG_ID } from '../../../window-bridge/organisation.ts'
import { isText } from '../../../window-bridge/shapes.ts'
import { stripMd } from '../plain-text.ts'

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
  const subject = stripMd(title).replace(/^(?:(?:re|fwd|fw):\s*)+/i, '')
  return `${kind === 'reply' ? 'Re' : 'Fwd'}: ${subject}`
}

/** A first line that is no title by itself: a table's, a list's, a quote's or one with a link. */
const BELONGS_TO_TEXT = /^(?:[|`>-]|[*+] |\d+[.)] )|\]\(/

export function wholeTextOf({ title, body, content }: DeliveryRecord): string {
  return content || (body ? `${title}\n\n${body}` : title)
}

/** The title is the first line of the text, and is not to be read twice. */
export function splitHeading(delivery: DeliveryRecord): { heading: string; text: string } {
  const { title } = delivery
  const text = wholeTextOf(delivery)
  if (!text.startsWith(title)) return { heading: title, text }
  const rest = text.slice(title.length).trim()
  return rest && !BELONGS_TO_TEXT.test(title) ? { heading: title, text: rest } : { heading: '', text }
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
