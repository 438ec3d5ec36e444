/**
 * What an observer needs to know of a new message before it thinks about it. It is the same for all observers of a channel,
 * and there may be a hundred, so it is found out once for each message.
 */
import { createHash } from 'node:crypto'
import type { AgentBusEvent } from '../../../window-bridge/agent-events.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { DeliberationStore } from '../deliberation-store.ts'
import type { GetAgentName } from '../dispatch/mentions.ts'
import { type ContextualAddress, resolveContextualAddress } from './contextual-address.ts'

/** How far back agents look to see what a message is about. */
export const RECENT_MESSAGES = 10

export type ObservedEvent = Extract<AgentBusEvent, { type: 'channel.message.observed' }>

export type ObservedMessage = {
  isMember: (agentId: string) => boolean
  /** While its agents debate, the deliberation alone decides who speaks. */
  isDeliberated: () => boolean
  address: () => ContextualAddress | null
  bodyHash: () => string
}

type Dependencies = {
  channelStore: Pick<ChannelStore, 'listChannelMembers' | 'listMessages'>
  deliberationStore: Pick<DeliberationStore, 'getActiveDeliberationSession'>
  getAgentName: GetAgentName
}

export class ObservedMessages {
  readonly #dependencies: Dependencies
  #latest: { eventId: string; message: ObservedMessage } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The bus tells all observers of one message before it comes to the next. */
  of(event: ObservedEvent): ObservedMessage {
    if (this.#latest?.eventId !== event.id) this.#latest = { eventId: event.id, message: this.#observe(event) }
    return this.#latest.message
  }

  #observe({ channelId, messageId, authorKind, content, timestamp }: ObservedEvent): ObservedMessage {
    const { channelStore, deliberationStore, getAgentName } = this.#dependencies
    const members = once(() => channelStore.listChannelMembers(channelId))
    const memberIds = once(() => new Set(members().map(({ agentId }) => agentId)))
    const readRecentMessages = () =>
      channelStore
        .listMessages(channelId, { limit: RECENT_MESSAGES, newestFirst: true })
        .reverse()
        .filter(({ id }) => id !== messageId)
    return {
      isMember: (agentId) => memberIds().has(agentId),
      isDeliberated: once(() => {
        const session = deliberationStore.getActiveDeliberationSession(channelId)
        return session !== null && timestamp < session.expiresAt
      }),
      address: once(() =>
        authorKind === 'user'
          ? resolveContextualAddress({ body: content, members: members(), getAgentName, readRecentMessages })
          : null,
      ),
      bodyHash: once(() => createHash('sha1').update(content).digest('hex')),
    }
  }
}

function once<Value>(work: () => Value): () => Value {
  let done: { value: Value } | undefined
  return () => {
    done ??= { value: work() }
    return done.value
  }
}
