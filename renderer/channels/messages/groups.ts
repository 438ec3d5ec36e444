/** How the messages of a conversation stand among the runs that they belong to. */
import type { BrowserCard } from '../chat-store.ts'
import type { ChatPageMessage } from '../transcript-messages.ts'

/** Never empty. */
export type Group = ChatPageMessage[]

/** What comes later than that says when. */
const MAX_PAUSE_MS = 5 * 60_000

/** One after the other by the same sender; a reply begins anew. */
export function groupBySender(messages: ChatPageMessage[]): Group[] {
  const groups: Group[] = []
  for (const message of messages) {
    const group = groups.at(-1)
    if (group && group[0]!.senderId === message.senderId && !message.replyTo) group.push(message)
    else groups.push([message])
  }
  return groups
}

/** Those that show their time: the first, and each that was written much later than the one before it that does. */
export function findTimed(group: Group): ChatPageMessage[] {
  const timed = [group[0]!]
  for (const message of group) if (message.timestamp - timed.at(-1)!.timestamp > MAX_PAUSE_MS) timed.push(message)
  return timed
}

/** Before which group a run stands: its answer stands below it. */
export function findRunPlace(groups: Group[], startedAt: number | null): number {
  const isAnswer = (group: Group) => {
    const last = group.at(-1)!
    return !last.isUser && startedAt !== null && last.timestamp >= startedAt
  }
  const index = groups.findIndex(isAnswer)
  return index === -1 ? groups.length : index
}

/** A browser that is done stands below the answer for which it was needed. */
export function anchorCards(groups: Group[], completed: BrowserCard[]) {
  const ofAgent = groups.filter(([first]) => !first!.isUser)
  const ofGroup = new Map<Group, BrowserCard[]>()
  const unanchored: BrowserCard[] = []
  for (const card of completed) {
    const anchor =
      ofAgent.find(([first]) => first!.timestamp >= card.latestAt) ??
      ofAgent.findLast(([first]) => first!.timestamp <= card.latestAt)
    if (anchor) ofGroup.set(anchor, [...(ofGroup.get(anchor) ?? []), card])
    else unanchored.push(card)
  }
  return { ofGroup, unanchored }
}
