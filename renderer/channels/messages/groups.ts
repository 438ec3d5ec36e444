/** How the messages of a conversation stand among the runs that they belong to. */
import type { BrowserCard, LiveRun } from '../chat-store.ts'
import type { ChatPageMessage } from '../transcript-messages.ts'

/** Never empty. */
export type Group = ChatPageMessage[]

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

/** The answer of a run stands below it. */
export function splitAtRun(groups: Group[], run: LiveRun | null): [before: Group[], after: Group[]] {
  const isAnswer = (group: Group) => {
    const last = group.at(-1)!
    return !last.isUser && run !== null && last.timestamp >= run.startedAt
  }
  const index = groups.findIndex(isAnswer)
  return index === -1 ? [groups, []] : [groups.slice(0, index), groups.slice(index)]
}

/** A browser that is done stands below the answer for which it was needed. */
export function anchorCards(groups: Group[], cards: BrowserCard[]) {
  const ofAgent = groups.filter(([first]) => !first!.isUser)
  const ofGroup = new Map<Group, BrowserCard[]>()
  const completed: BrowserCard[] = []
  for (const card of cards.filter(({ status }) => status === 'completed')) {
    const anchor =
      ofAgent.find(([first]) => first!.timestamp >= card.latestAt) ??
      ofAgent.findLast(([first]) => first!.timestamp <= card.latestAt)
    if (anchor) ofGroup.set(anchor, [...(ofGroup.get(anchor) ?? []), card])
    else completed.push(card)
  }
  return { ofGroup, unanchored: [...completed, ...cards.filter(({ status }) => status !== 'completed')] }
}
