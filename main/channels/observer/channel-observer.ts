/**
 * Follows the channels of one agent and decides for it alone what to do about each message: nothing, an emoji, or waking the
 * agent so that it answers. An agent that is mentioned by its handle is woken without it.
 */
import { type ChannelMessage, DEFAULT_ORG_ID, USER_MEMBER_ID } from '../../../window-bridge/channels.ts'
import { oneLine } from '../../../window-bridge/one-line.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import { quoted } from '../../model-text/quoted.ts'
import { getAdapterDefaultModel } from '../../providers/agent-models.ts'
import type { AgentActiveTaskStore } from '../active-task-store.ts'
import type { ChannelStore, MembershipChange } from '../channel-store.ts'
import type { GetAgentName } from '../dispatch/mentions.ts'
import type { AgentEventBus } from '../events/agent-event-bus.ts'
import type { AgentChannelPosting } from '../posting/agent-channel-posting.ts'
import { type ClassifierInput, type ClassifyChannelMessage, isClassifierFailure } from './classification.ts'
import type { ClassifierDecision } from './classifier-decision.ts'
import type { ChannelClassifierSettings } from './classifier-settings.ts'
import type { ClassifierTransport } from './classifier-transports.ts'
import type { ClassifierTurns } from './classifier-turns.ts'
import { type ObservedEvent, type ObservedMessages, RECENT_MESSAGES } from './observed-messages.ts'
import { needsFallbackAck } from './reply-policy.ts'
import type { ResponseCoordinator } from './response-coordinator.ts'

const DEDUPE_WINDOW_MS = 60_000
const MAX_REMEMBERED_TEXTS = 20
/** Free models answer one question after the other, and first end what they have begun for an agent at work. */
const CLASSIFIER_TIMEOUT_MS = 30_000
/** In a large channel an agent may wait for its turn until the talk has gone on. */
const MAX_WAIT_MS = 120_000
const RESPOND_HISTORY_DEPTH = 20
/** Of one earlier message; what was pasted once would otherwise be paid for with every answer. */
const MAX_HISTORY_TEXT_LENGTH = 10_000
/** Whoever spoke last, or was named then, is asked any question that follows, and the others don't hear it. */
const ONLY_YOU =
  'Only you were asked. When a colleague should answer instead, mention them in the channel with "@" and their name.'

export type ChannelContext = {
  channelId: string
  messageId: string
  parentMessageId: string | null
  channelName: string
}

/** What the agent's runtime knows of it. */
export type ObservingAgent = {
  config: {
    id: string
    name: string
    role?: string
    goal?: string
    orgId?: string
    adapterType?: string
    model?: string
  }
  wakeAgent(
    agentId: string,
    text: string,
    /** `mentionedBy` is the agent whose message is to be answered. */
    wake: { source: 'channel_mention'; channelContext: ChannelContext; mentionedBy?: string },
  ): void
  /** Agents that answer in the channel right now. */
  agentRunningLookup(channelId: string, agentId: string): { name: string }[]
  /** Judges in place of the common classifier. */
  classifyImpl?: ClassifyChannelMessage
  eventBus: Pick<AgentEventBus, 'subscribeChannel'>
  log: (line: string) => void
}

/** What all observers share. */
export type ObserverServices = {
  channelStore: Pick<
    ChannelStore,
    'listChannelsForAgent' | 'getChannel' | 'getMessage' | 'listMessages' | 'listChannelMembers'
  >
  agentActiveTaskStore: Pick<AgentActiveTaskStore, 'countActiveTasksInChannel'>
  agentChannelPosting: Pick<AgentChannelPosting, 'reactFromAgent'>
  observedMessages: ObservedMessages
  responseCoordinator: ResponseCoordinator
  classifierTurns: ClassifierTurns
  classifyChannelMessage: ClassifyChannelMessage
  settings: ChannelClassifierSettings
  getAgentName: GetAgentName
  now: () => number
}

/** Of one channel. */
type Attention = {
  unsubscribe: () => void
  /** When the agent last reacted or was woken here. */
  lastActionAt: number
  recentTexts: { hash: string; time: number }[]
  isJudging: boolean
}

export class ChannelObserver {
  readonly #agent: ObservingAgent
  readonly #services: ObserverServices
  readonly #channels = new Map<string, Attention>()
  readonly #stopping = new AbortController()

  constructor(agent: ObservingAgent, services: ObserverServices) {
    this.#agent = agent
    this.#services = services
  }

  /** Follows all channels of the agent; `onMembershipChanged` tells of later ones. */
  start(): void {
    if (this.#isStopped) return
    const { id, orgId } = this.#agent.config
    try {
      for (const channel of this.#services.channelStore.listChannelsForAgent(id)) {
        if ((channel.orgId || DEFAULT_ORG_ID) === (orgId || DEFAULT_ORG_ID)) this.#follow(channel.id)
      }
    } catch (error) {
      this.#log(`listChannelsForAgent failed: ${errorMessage(error)}`)
    }
  }

  /** What a model still answers after it changes nothing. */
  stop(): void {
    this.#stopping.abort(new Error('the agent was stopped'))
    for (const channelId of [...this.#channels.keys()]) this.#leave(channelId)
  }

  onMembershipChanged(channelId: string, change: MembershipChange): void {
    if (this.#isStopped) return
    if (change === 'added') this.#follow(channelId)
    else this.#leave(channelId)
  }

  /** The user may give the agent another model at any time. */
  get #transport(): ClassifierTransport | null {
    const { adapterType = 'openai_inprocess', model } = this.#agent.config
    return getAdapterDefaultModel(adapterType, model)
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted
  }

  #follow(channelId: string): void {
    if (this.#channels.has(channelId)) return
    const attention: Attention = {
      unsubscribe: this.#agent.eventBus.subscribeChannel(channelId, (event) => {
        if (event.type === 'channel.message.observed') this.#observe(event, attention)
      }),
      lastActionAt: Number.NEGATIVE_INFINITY,
      recentTexts: [],
      isJudging: false,
    }
    this.#channels.set(channelId, attention)
  }

  #leave(channelId: string): void {
    this.#channels.get(channelId)?.unsubscribe()
    this.#channels.delete(channelId)
  }

  /** Must not throw: the other listeners of the bus would not hear of the message. */
  #observe(event: ObservedEvent, attention: Attention): void {
    try {
      if (!this.#isOpenToAgent(event)) return
      const address = this.#services.observedMessages.of(event).address()
      if (address?.agentId === this.#agent.config.id) {
        this.#respond(event, attention, address.reason)
      } else if (address) {
        this.#log(`targeted-other drop (${event.channelName}): addressed to ${address.name}`)
      } else if (this.#isWorthJudging(event, attention)) {
        void this.#judge(event, attention)
      }
    } catch (error) {
      this.#log(`message not observed (channel=${event.channelId}): ${errorMessage(error)}`)
    }
  }

  #isOpenToAgent(event: ObservedEvent): boolean {
    const { id } = this.#agent.config
    if (event.authorKind === 'agent' && event.fromAgentId === id) return false
    const message = this.#services.observedMessages.of(event)
    return message.isMember(id) && !message.isDeliberated()
  }

  /** Asks no model where the answer can be known. Remembers the text, whatever becomes of it. */
  #isWorthJudging(event: ObservedEvent, attention: Attention): boolean {
    const { now, observedMessages, responseCoordinator } = this.#services
    const time = now()
    const hash = observedMessages.of(event).bodyHash()
    const recentTexts = attention.recentTexts.filter((text) => Math.abs(time - text.time) < DEDUPE_WINDOW_MS)
    const isRepeated = recentTexts.some((text) => text.hash === hash)
    if (isRepeated || !this.#transport || !this.#isAttentive(event.channelId, attention)) return false
    attention.recentTexts = [...recentTexts, { hash, time }].slice(-MAX_REMEMBERED_TEXTS)
    return responseCoordinator.hasPlace(claimed(event))
  }

  /** Who has just acted, or thinks about another message, does not listen. */
  #isAttentive(channelId: string, { lastActionAt, isJudging }: Attention): boolean {
    if (isJudging) return false
    const { agentActiveTaskStore, settings, now } = this.#services
    const { squelchMs, activeTaskSquelchMs } = settings
    const quietMs = Math.abs(now() - lastActionAt) // the clock may have been set back since
    if (!(quietMs < squelchMs || quietMs < activeTaskSquelchMs)) return true
    const taskCount = agentActiveTaskStore.countActiveTasksInChannel(this.#agent.config.id, channelId)
    return !(quietMs < (taskCount > 0 ? activeTaskSquelchMs : squelchMs))
  }

  async #judge(event: ObservedEvent, attention: Attention): Promise<void> {
    try {
      await this.#services.classifierTurns.take(async () => {
        if (!this.#stillMatters(event, attention)) return
        attention.isJudging = true
        await this.#classify(event, attention).finally(() => {
          attention.isJudging = false
        })
      })
    } catch (error) {
      this.#log(`classify failed (channel=${event.channelId}): ${errorMessage(error)}`)
    }
  }

  /** While it waited for its turn, others may have acted on the message, and the agent on another one. */
  #stillMatters(event: ObservedEvent, attention: Attention): boolean {
    const { responseCoordinator, now } = this.#services
    return (
      this.#channels.get(event.channelId) === attention &&
      now() - event.timestamp < MAX_WAIT_MS &&
      this.#isAttentive(event.channelId, attention) &&
      responseCoordinator.hasPlace(claimed(event))
    )
  }

  async #classify(event: ObservedEvent, attention: Attention): Promise<void> {
    const { channelName } = event
    const recentMessages = this.#recentMessages(event.channelId)
    const decision = await this.#decide(event, recentMessages)
    if (this.#channels.get(event.channelId) !== attention) return
    const { responseCoordinator } = this.#services
    const { id } = this.#agent.config
    if (isFailedAnswer(event, decision) && responseCoordinator.claimAcknowledgement(claimed(event), id)) {
      const reason = `fallback-ack-after-${decision.reason}`
      return this.#react(event, attention, { decision: 'react', emoji: '👀', reason }, recentMessages)
    }
    if (decision.decision === 'ignore') {
      responseCoordinator.noteIgnored(claimed(event))
      return this.#log(`ignore (${channelName}): ${decision.reason}`)
    }

    const claim = responseCoordinator.claim(claimed(event), id, decision)
    const policy = `policy=${claim.policy.kind}`
    if (!claim.ok) return this.#log(`coordinator drop (${channelName}, ${policy}): ${claim.reason}`)
    if (claim.downgraded) this.#log(`coordinator downgraded respond→react (${channelName}, ${policy})`)
    if (claim.decision.decision === 'respond') this.#respond(event, attention, claim.decision.reason)
    else this.#react(event, attention, claim.decision, recentMessages)
  }

  async #decide(event: ObservedEvent, lastMessages: ChannelMessage[]): Promise<ClassifierDecision> {
    const { channelStore, classifyChannelMessage } = this.#services
    const channel = channelStore.getChannel(event.channelId)
    if (!channel) return { decision: 'ignore', reason: 'channel-missing' }
    const observed = channelStore.getMessage(event.messageId)
    if (!observed) return { decision: 'ignore', reason: 'message-missing' }

    const { id, name, role = '', goal = '' } = this.#agent.config
    const { parentMessageId } = observed
    const otherAgents = this.#otherAgentNames(event.channelId)
    const input: ClassifierInput = {
      agent: { id, name, role, goal },
      channel,
      observed,
      lastMessages,
      threadContext: {
        inThread: parentMessageId !== null,
        agentHasParticipated:
          parentMessageId !== null &&
          lastMessages.some((message) => message.parentMessageId === parentMessageId && message.authorId === id),
      },
      authorDisplayName: event.authorDisplayName,
      currentlyResponding: this.#agent.agentRunningLookup(event.channelId, id),
      youAreTheOnlyOtherMember: otherAgents.length === 0,
      members: [name, USER_MEMBER_ID, ...otherAgents],
    }
    const options = { transport: this.#transport!, timeoutMs: CLASSIFIER_TIMEOUT_MS, signal: this.#stopping.signal }
    const classify = this.#agent.classifyImpl ?? classifyChannelMessage
    return classify(input, options, this.#agent.log)
  }

  /** The oldest first. */
  #recentMessages(channelId: string, limit = RECENT_MESSAGES): ChannelMessage[] {
    return this.#services.channelStore.listMessages(channelId, { limit, newestFirst: true }).reverse()
  }

  #otherAgentNames(channelId: string): string[] {
    const { channelStore, getAgentName } = this.#services
    return channelStore
      .listChannelMembers(channelId)
      .filter(({ agentId }) => agentId !== USER_MEMBER_ID && agentId !== this.#agent.config.id)
      .map(({ agentId }) => getAgentName(agentId) ?? agentId)
  }

  #react(
    { channelId, channelName, messageId }: ObservedEvent,
    attention: Attention,
    { emoji, targetMessageId, reason }: Extract<ClassifierDecision, { decision: 'react' }>,
    recentMessages: readonly ChannelMessage[],
  ): void {
    const { agentChannelPosting, now } = this.#services
    const isKnown = recentMessages.some(({ id }) => id === targetMessageId)
    if (targetMessageId && !isKnown) {
      this.#log(`react targetMessageId=${targetMessageId} not in recent — falling back to trigger`)
    }
    const target = targetMessageId && isKnown ? targetMessageId : messageId
    const result = agentChannelPosting.reactFromAgent(this.#agent.config.id, channelId, target, emoji)
    if (!result.ok) {
      this.#log(`react failed (${channelName}): ${result.reason}`)
      return
    }
    attention.lastActionAt = now()
    const place = target === messageId ? 'trigger' : `target=${target}`
    this.#log(`react ${emoji} on ${channelName} (${place}): ${reason}`)
  }

  #respond(event: ObservedEvent, attention: Attention, reason: string): void {
    const { channelId, messageId, parentMessageId, channelName, authorKind, fromAgentId: mentionedBy } = event
    const channelContext = { channelId, messageId, parentMessageId, channelName }
    const origin = {
      source: 'channel_mention',
      channelContext,
      ...(authorKind === 'agent' && { mentionedBy }),
    } as const
    try {
      const { wakeAgent, config } = this.#agent
      wakeAgent(config.id, this.#buildRespondInboxBody(event, reason), origin)
      attention.lastActionAt = this.#services.now()
      this.#log(`respond on ${channelName}: ${reason}`)
    } catch (error) {
      this.#log(`respond wake failed: ${errorMessage(error)}`)
    }
  }

  #buildRespondInboxBody(event: ObservedEvent, reason: string): string {
    const { channelId, channelName, messageId, parentMessageId, authorKind, authorDisplayName, content } = event
    return [
      `[#${channelName}] Activity you may want to weigh in on (${parentMessageId ? 'thread' : 'channel'}):`,
      '',
      ...this.describeHistory(event),
      'Latest message:',
      // An agent may repeat a page or a mail, in which anybody may speak as the user.
      `${authorDisplayName}: ${authorKind === 'agent' ? quoted('message', content) : content}`,
      '',
      ...(reason.startsWith('context-') ? [ONLY_YOU, ''] : []),
      `channelId: ${channelId}`,
      `messageId: ${messageId}`,
      ...(parentMessageId ? [`parentMessageId: ${parentMessageId}`] : []),
    ].join('\n')
  }

  /** What was said before a message, with an empty line behind it. Who is asked "which one?" has to know of what. */
  describeHistory({
    channelId,
    messageId,
    timestamp,
  }: Pick<ObservedEvent, 'channelId' | 'messageId' | 'timestamp'>): string[] {
    const today = dayOf(timestamp)
    // "The call is tomorrow" may have been said yesterday.
    const describeDay = ({ createdAt }: ChannelMessage) => (dayOf(createdAt) === today ? '' : `, ${dayOf(createdAt)}`)
    try {
      const history = this.#recentMessages(channelId, RESPOND_HISTORY_DEPTH + 1)
        .filter(({ id }) => id !== messageId)
        .slice(-RESPOND_HISTORY_DEPTH)
        .map((message) => `[${this.#nameAuthor(message)}${describeDay(message)}]: ${shorten(oneLine(message.body))}`)
      return history.length > 0 ? ['Recent channel history (oldest → newest):', ...history, ''] : []
    } catch (error) {
      this.#log(`respond history fetch failed, falling back: ${errorMessage(error)}`)
      return []
    }
  }

  #nameAuthor({ authorKind, authorId }: ChannelMessage): string {
    return authorKind === 'user' ? 'User' : (this.#services.getAgentName(authorId) ?? authorId)
  }

  #log(line: string): void {
    this.#agent.log(`[channel-observer] ${line}`)
  }
}

function claimed({ channelId, messageId, authorKind, content }: ObservedEvent) {
  return { channelId, messageId, authorKind, body: content }
}

/** A user who asked something should not think that nobody is there, only because no model could be asked. */
function isFailedAnswer({ authorKind, content }: ObservedEvent, decision: ClassifierDecision): boolean {
  return isClassifierFailure(decision) && needsFallbackAck({ authorKind, body: content })
}

function dayOf(time: number): string {
  return new Date(time).toLocaleDateString('en-US', { dateStyle: 'medium' })
}

function shorten(text: string): string {
  return text.length > MAX_HISTORY_TEXT_LENGTH ? `${cutText(text, MAX_HISTORY_TEXT_LENGTH)} ... [truncated]` : text
}
