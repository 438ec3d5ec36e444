/**
 * Keeps the agents of a channel from talking over each other: whoever wants to act on a message claims a place here first.
 * One coordinator serves them all, and who comes first gets the place.
 */
import type { AuthorKind } from '../../../window-bridge/channels.ts'
import type { ClassifierDecision } from './classifier-decision.ts'
import { type ChannelReplyPolicy, classifyChannelMessageKind } from './reply-policy.ts'

const RETENTION_MS = 120_000
const MAX_MESSAGES = 1000
/** After so many had nothing to say, no model is asked for mere emojis: a channel may have hundreds of agents. */
const MAX_IGNORED_FOR_REACTION = 10

export type ClaimedMessage = { channelId: string; messageId: string; authorKind: AuthorKind; body: string }
type Action = Exclude<ClassifierDecision, { decision: 'ignore' }>

export type CoordinatorClaim =
  | { ok: true; decision: Action; policy: ChannelReplyPolicy; downgraded: boolean }
  | { ok: false; reason: string; policy: ChannelReplyPolicy }

/** Who has acted on a message, by the ids of the agents. */
type MessageState = {
  createdAt: number
  policy: ChannelReplyPolicy
  responses: Set<string>
  reactions: Set<string>
  ignoredCount: number
}

export class ResponseCoordinator {
  readonly #now: () => number
  /** The oldest first. */
  readonly #messages = new Map<string, MessageState>()

  constructor(now: () => number) {
    this.#now = now
  }

  /** Without a place left, nobody needs to ask a model. */
  hasPlace(message: ClaimedMessage): boolean {
    const { policy, responses, reactions, ignoredCount } = this.#stateOf(message)
    if (responses.size < policy.maxResponses) return true
    return reactions.size < policy.maxReactions && ignoredCount < MAX_IGNORED_FOR_REACTION
  }

  noteIgnored(message: ClaimedMessage): void {
    this.#stateOf(message).ignoredCount++
  }

  /** For a sign of life that says nothing else: one is enough, and none is needed where others have acted. */
  claimAcknowledgement(message: ClaimedMessage, agentId: string): boolean {
    const { responses, reactions } = this.#stateOf(message)
    if (responses.size + reactions.size > 0) return false
    reactions.add(agentId)
    return true
  }

  claim(message: ClaimedMessage, agentId: string, decision: ClassifierDecision): CoordinatorClaim {
    const { policy, responses, reactions } = this.#stateOf(message)
    const refuse = (reason: string): CoordinatorClaim => ({ ok: false, reason, policy })
    if (decision.decision === 'ignore') return refuse('decision-ignore')
    if (responses.has(agentId) || reactions.has(agentId)) return refuse('agent-already-acted')

    const isResponse = decision.decision === 'respond'
    if (isResponse && responses.size < policy.maxResponses) {
      responses.add(agentId)
      return { ok: true, decision, policy, downgraded: false }
    }
    if (reactions.size >= policy.maxReactions) {
      return refuse(isResponse ? 'response-and-reaction-cap-reached' : 'reaction-cap-reached')
    }
    reactions.add(agentId)
    const pickedEmoji = pickEmoji(policy, message.messageId, agentId)
    if (isResponse) {
      const reason = `response-cap-reached; downgraded from respond: ${decision.reason}`
      return { ok: true, decision: { decision: 'react', emoji: pickedEmoji, reason }, policy, downgraded: true }
    }
    const isCommon = !decision.targetMessageId && [policy.fallbackEmoji, '👀', '👍'].includes(decision.emoji)
    const reaction = isCommon && policy.reactionPalette ? { ...decision, emoji: pickedEmoji } : decision
    return { ok: true, decision: reaction, policy, downgraded: false }
  }

  #stateOf({ channelId, messageId, ...words }: ClaimedMessage): MessageState {
    const now = this.#now()
    for (const [key, { createdAt }] of this.#messages) {
      if (now - createdAt <= RETENTION_MS) break
      this.#messages.delete(key)
    }
    const key = `${channelId}\0${messageId}`
    const known = this.#messages.get(key)
    if (known) return known

    const state = {
      createdAt: now,
      policy: classifyChannelMessageKind(words),
      responses: new Set<string>(),
      reactions: new Set<string>(),
      ignoredCount: 0,
    }
    this.#messages.set(key, state)
    if (this.#messages.size > MAX_MESSAGES) this.#messages.delete(this.#messages.keys().next().value!)
    return state
  }
}

/** Always the same for one agent and message, and different ones for different agents. */
function pickEmoji({ kind, fallbackEmoji, reactionPalette }: ChannelReplyPolicy, messageId: string, agentId: string) {
  const palette = reactionPalette ?? [fallbackEmoji]
  return palette[hash(`${kind}:${messageId}:${agentId}`) % palette.length]!
}

/** FNV-1a over the characters. */
function hash(text: string): number {
  let value = 0x811c9dc5
  for (let index = 0; index < text.length; index++) {
    value = Math.imul(value ^ text.charCodeAt(index), 0x01000193)
  }
  return value >>> 0
}
