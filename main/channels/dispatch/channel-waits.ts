/** Lets an agent wait until somebody has answered in a channel. */
import type { AgentBusEvent } from '../../../window-bridge/agent-events.ts'
import { type ChannelMessage, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { isAgentInChannel } from '../agent-membership.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { AgentEventBus } from '../events/agent-event-bus.ts'
import type { GetAgentName } from './mentions.ts'

export type ChannelWaitPredicate = {
  channelId: string
  /** How many messages end the wait. */
  count: number
  /** Messages after this one count, also those from before the wait. Otherwise only new ones do. */
  sinceMessageId?: string | undefined
  /** With either of these, one of them must name the author. The user is called "user". */
  fromAgentIds?: readonly string[] | undefined
  fromAgentNamesLower?: readonly string[] | undefined
  /** The agent that waits. */
  excludeAuthorId?: string | undefined
}

export type AwaitedMessage = Omit<ChannelMessage, 'editedAt'>

export type ChannelWaitResult =
  { ok: true; messages: AwaitedMessage[] } | { ok: false; reason: 'timeout'; matched: AwaitedMessage[] }

type Dependencies = {
  getAgentEventBus: () => Pick<AgentEventBus, 'subscribeChannel'>
  channelStore: Pick<ChannelStore, 'getMessage' | 'listMessagesAfter' | 'isChannelMember'>
  getAgentName: GetAgentName
}

export class ChannelWaitStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The signal ends the wait as the time limit does. */
  async register(predicate: ChannelWaitPredicate, timeoutMs: number, signal?: AbortSignal): Promise<ChannelWaitResult> {
    const matched = this.#findStored(predicate)
    if (matched.length >= predicate.count) return { ok: true, messages: matched }

    return new Promise((resolve) => {
      const settle = (result: ChannelWaitResult) => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', giveUp)
        unsubscribe()
        resolve(result)
      }
      const unsubscribe = this.#dependencies.getAgentEventBus().subscribeChannel(predicate.channelId, (event) => {
        const message = observedMessage(event)
        if (!message || !this.#matches(predicate, message) || this.#hasLeft(predicate)) return
        matched.push(message)
        if (matched.length >= predicate.count) settle({ ok: true, messages: matched })
      })
      const giveUp = () => settle({ ok: false, reason: 'timeout', matched })
      const timer = setTimeout(giveUp, timeoutMs)
      signal?.addEventListener('abort', giveUp)
    })
  }

  /** An answer may have come between the agent's question and its wait. */
  #findStored(predicate: ChannelWaitPredicate): AwaitedMessage[] {
    const { channelStore } = this.#dependencies
    const { channelId, sinceMessageId, count } = predicate
    const since = sinceMessageId ? channelStore.getMessage(sinceMessageId) : null
    const matched: AwaitedMessage[] = []
    if (since?.channelId !== channelId) return matched
    for (const { editedAt: _, ...message } of channelStore.listMessagesAfter(since)) {
      if (this.#matches(predicate, message)) matched.push(message)
      if (matched.length >= count) break
    }
    return matched
  }

  /** Half an hour may have gone by, and what is said now is no longer for the agent. */
  #hasLeft({ channelId, excludeAuthorId: agentId }: ChannelWaitPredicate): boolean {
    return agentId !== undefined && !isAgentInChannel(this.#dependencies.channelStore, channelId, agentId)
  }

  #matches(predicate: ChannelWaitPredicate, { authorKind, authorId }: AwaitedMessage): boolean {
    const { excludeAuthorId, fromAgentIds = [], fromAgentNamesLower = [] } = predicate
    if (authorKind === 'agent' && authorId === excludeAuthorId) return false
    if (fromAgentIds.length === 0 && fromAgentNamesLower.length === 0) return true
    const name = authorKind === 'user' ? USER_MEMBER_ID : this.#dependencies.getAgentName(authorId)
    return fromAgentIds.includes(authorId) || fromAgentNamesLower.includes(name?.toLowerCase() ?? '')
  }
}

function observedMessage(event: AgentBusEvent): AwaitedMessage | null {
  if (event.type !== 'channel.message.observed') return null
  const { messageId, channelId, authorKind, fromAgentId, content, timestamp, parentMessageId } = event
  return {
    id: messageId,
    channelId,
    authorKind,
    authorId: fromAgentId,
    body: content,
    createdAt: timestamp,
    parentMessageId,
  }
}
