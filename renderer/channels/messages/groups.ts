/** How the messages of a conversation stand among the runs that they belong to. */
import type { BrowserCard } from '../chat-store.ts'
import type { ChatPageMessage } from '../transcript-messages.ts'

/** Never empty. */
export type Group = ChatPageMessage[]

/** Only the first message of a group shows its time. */
const MAX_PAUSE_MS = 5 * 60_000

/** One after the other by the same sender; a reply, and what comes much later, begins anew. */
export function groupBySender(messages: ChatPageMessage[]): Group[] {
  const groups: Group[] = []
  for (const message of messages) {
    const group = groups.at(-1)
    const isNext = group && group[0]!.senderId === message.senderId && !message.replyTo
    if (isNext && message.timestamp - group[0]!.timestamp <= MAX_PAUSE_MS) group.push(message)
    else groups.push([message])
  }
  return groups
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
