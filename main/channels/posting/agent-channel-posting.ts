/** Agents post and react in channels only through here. */
import type { ChannelMessage, ChannelReaction } from '../../../window-bridge/channels.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isAgentInChannel } from '../agent-membership.ts'
import type { ChannelStore } from '../channel-store.ts'
import { ActionLimits, type ChannelActionKind } from './action-limits.ts'
import { isInternalWaitStatus } from './wait-chatter.ts'

/**
 * Goes back to the agent as the `detail` of a `talk_ended` refusal, so the wording speaks to the
 * agent itself and tells it to stop instead of trying again.
 */
const TALK_ENDED = 'The user has ended this deliberation, so nothing was posted. End your turn now.'

/**
 * Posts and reactions share this shape, but not each reason: `suppressed` and `talk_ended` come
 * from posts alone, `message_missing` from reactions alone. `retryAfterMs` and `limit` are not set
 * by name here; they can only arrive with the limiter's answer that `#act` spreads into a
 * `rate_limited` refusal.
 */
export type ChannelPostRefusal = {
  ok: false
  reason: 'invalid' | 'suppressed' | 'talk_ended' | 'not_member' | 'message_missing' | 'rate_limited' | 'error'
  detail?: string
  retryAfterMs?: number
  limit?: number
}
export type ChannelPostResult = { ok: true; message: ChannelMessage } | ChannelPostRefusal
export type ChannelReactionResult = { ok: true; reaction: ChannelReaction } | ChannelPostRefusal

type Dependencies = {
  /**
   * `isChannelMember` is not called in this class; it is needed because the store is handed on to
   * `isAgentInChannel`.
   */
  channelStore: Pick<ChannelStore, 'isChannelMember' | 'getMessage' | 'postMessage' | 'addReaction'>
  dispatchChannelMessage: (message: ChannelMessage) => void
  /** What the agent is at work for there is a deliberation that the user has ended, and wants to hear no more of. */
  hasUserEndedTalk: (agentId: string, channelId: string) => boolean
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class AgentChannelPosting {
  readonly #dependencies: Dependencies
  /**
   * `#act` asks it before an action and the callbacks tell it of each success, so both have to use
   * this one instance.
   */
  readonly #limits: ActionLimits

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#limits = new ActionLimits(dependencies.now)
  }

  postFromAgent(
    agentId: string,
    channelId: string,
    body: string,
    parentMessageId: string | null = null,
  ): ChannelPostResult {
    // The first check that fails decides the reason. A blank body from an agent outside the
    // channel is therefore `invalid`, not `not_member`.
    if (!isGiven(body)) return invalid('empty body')
    // Stands before the rate limit, so "Still waiting for a response." is turned away without
    // being counted as a post.
    if (isInternalWaitStatus(body)) {
      return { ok: false, reason: 'suppressed', detail: 'internal wait/status update suppressed' }
    }
    const refusal = this.#checkMember(agentId, channelId)
    if (refusal) return refusal
    // A blank parent id counts as none: the message is posted outside any thread instead of being
    // refused.
    const parentId = isGiven(parentMessageId) ? parentMessageId : null
    // Refuses a parent that does not exist as well as one from another channel. The foreign key in
    // the database asks only that the parent exists, so this check is what keeps a thread within
    // one channel.
    if (parentId && !this.#isInChannel(parentId, channelId)) return invalid('parentMessageId not in this channel')

    const { channelStore, broadcastToWindows, hasUserEndedTalk } = this.#dependencies
    if (hasUserEndedTalk(agentId, channelId)) return { ok: false, reason: 'talk_ended', detail: TALK_ENDED }
    return this.#act(agentId, channelId, 'post', () => {
      const message = channelStore.postMessage({
        channelId,
        authorKind: 'agent',
        authorId: agentId,
        body: body.trim(),
        parentMessageId: parentId,
      })
      // Counted only once the store has taken the message, so a `postMessage` that throws uses up
      // nothing. A dispatch that fails afterwards does not undo the count.
      this.#limits.recordChannelAction(agentId, channelId, 'post')
      this.#dispatch(message)
      broadcastToWindows('channel:message-posted', message)
      return { ok: true, message }
    })
  }

  /** Answers the earlier reaction where the agent has already reacted with the same emoji. */
  reactFromAgent(agentId: string, channelId: string, messageId: string, emoji: string): ChannelReactionResult {
    if (!isGiven(emoji)) return invalid('empty emoji')
    if (!isGiven(channelId)) return invalid('empty channelId')
    if (!isGiven(messageId)) return invalid('empty messageId')
    const refusal = this.#checkMember(agentId, channelId)
    if (refusal) return refusal
    // A message from another channel gets the same answer as one that does not exist.
    if (!this.#isInChannel(messageId, channelId)) return { ok: false, reason: 'message_missing' }

    const { channelStore, broadcastToWindows } = this.#dependencies
    return this.#act(agentId, channelId, 'reaction', () => {
      // The emoji is trimmed before it is stored, because a reaction is unique by message, author
      // and emoji: with the blanks kept, " 👍" and "👍" would be two reactions.
      const reaction = channelStore.addReaction({
        messageId,
        authorKind: 'agent',
        authorId: agentId,
        emoji: emoji.trim(),
      })
      this.#limits.recordChannelAction(agentId, channelId, 'reaction')
      broadcastToWindows('channel:reaction-added', reaction)
      return { ok: true, reaction }
    })
  }

  /**
   * Null means that the agent may go on. The channel id is tested here too because `postFromAgent`
   * does not look at it before.
   */
  #checkMember(agentId: string, channelId: string): ChannelPostRefusal | null {
    if (!isGiven(channelId)) return invalid('empty channelId')
    const isMember = isAgentInChannel(this.#dependencies.channelStore, channelId, agentId)
    return isMember ? null : { ok: false, reason: 'not_member' }
  }

  #isInChannel(messageId: string, channelId: string): boolean {
    // For an unknown message the left side is undefined, which never equals the channel id that
    // the callers have already found to be given.
    return this.#dependencies.channelStore.getMessage(messageId)?.channelId === channelId
  }

  #act<Result>(
    agentId: string,
    channelId: string,
    kind: ChannelActionKind,
    run: () => Result,
  ): Result | ChannelPostRefusal {
    // This only asks whether there is room. The callback has to record the action itself after it
    // succeeds, or the limit would never fill up.
    const allowed = this.#limits.checkChannelActionRateLimit(agentId, channelId, kind)
    // `reason` comes after the spread so that it holds whatever fields the limiter's answer brings
    // along.
    if (!allowed.ok) return { ...allowed, reason: 'rate_limited' }
    try {
      return run()
    } catch (error) {
      // What the callback throws becomes a refusal, so the caller gets a result to pass on and
      // needs no catch of its own for it.
      return { ok: false, reason: 'error', detail: errorMessage(error) }
    }
  }

  /** The message is stored by then, and stays so whatever becomes of those who listen. */
  #dispatch(message: ChannelMessage): void {
    const { dispatchChannelMessage, log } = this.#dependencies
    try {
      dispatchChannelMessage(message)
    } catch (error) {
      log(`[channel-dispatcher] dispatch failed: ${errorMessage(error)}`)
    }
  }
}

/** What agents hand over was written by a model. */
function isGiven(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}

function invalid(detail: string): ChannelPostRefusal {
  return { ok: false, reason: 'invalid', detail }
}
