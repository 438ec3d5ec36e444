/**
 * Lets the agents of a channel decide something together. The user's question opens a deliberation; in rounds, each agent is
 * asked for a contribution, until nobody objects any more and one of them writes the conclusion. The stores hold all of it:
 * after a restart, the next message sets it going again.
 */
import {
  type ChannelMessage,
  type DeliberationPosition,
  type DeliberationSession,
  type DeliberationTurnKind,
  USER_MEMBER_ID,
} from '../../../window-bridge/channels.ts'
import type { PushToPages } from '../../../window-bridge/messages.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { cutText } from '../../cut-text.ts'
import type { ChannelStore } from '../channel-store.ts'
import type { DeliberationStore } from '../deliberation-store.ts'
import { toPlainWords } from '../plain-words.ts'
import { hasDeliberationConsensus, withoutPause, withPosition } from './consensus.ts'
import type { DeliberationSettings } from './deliberation-settings.ts'
import { buildConclusionTask, buildRoundTasks, type DeliberationBriefing } from './deliberation-tasks.ts'
import {
  classifyDeliberationStance,
  isDeliberationPauseIntent,
  isDeliberationStartIntent,
  isDeliberationStopIntent,
  looksLikeContinuation,
} from './intents.ts'

const MAX_GOAL_LENGTH = 2_000
const MAX_BLOCKING_ISSUE_LENGTH = 300
const SESSIONS_TO_RESUME = 5
const MESSAGES_TO_SHOW = 30
const EXPIRED = '24h deliberation window elapsed'
const NOBODY_ABLE = 'no eligible channel agents available'
const UNABLE = ['stopped', 'paused', 'pending_approval']

export type DeliberatingAgent = { id: string; name: string; status: string }
export type DeliberationRunOptions = {
  source: 'channel_deliberation'
  requestedBy: 'channel'
  priority: number
  /** Keeps an agent from being run twice for the same round. */
  dedupeKey: string
  metadata: {
    channelContext: {
      channelId: string
      messageId: string
      parentMessageId: null
      channelName: string
      deliberationSessionId: string
    }
  }
}

type Dependencies = {
  channelStore: Pick<ChannelStore, 'getChannel' | 'listChannelMembers' | 'listMessages' | 'runInChannelTransaction'>
  deliberationStore: DeliberationStore
  listAgents: () => readonly DeliberatingAgent[]
  executeAgent: (agentId: string, task: string, options: DeliberationRunOptions) => Promise<unknown>
  broadcastToWindows: PushToPages
  settings: DeliberationSettings
  now: () => number
  log: (message: string) => void
}

type Round = {
  reason: string
  isConclusion?: boolean
  /** Nothing new was said: it is for an agent that was left out of an earlier one. */
  isRepeated?: boolean
}
type Contribution = {
  agentId: string
  position: DeliberationPosition
  blockingIssue: string | null
  messageId: string | null
  kind: DeliberationTurnKind
}
/** What an agent was asked to do and has not finished yet. */
type Run = {
  sessionId: string
  agentId: string
  isConclusion: boolean
  /** There was a round meanwhile, after something new was said. */
  hasMissedRound: boolean
}

export class ChannelDeliberationEngine {
  readonly #dependencies: Dependencies
  /** By session. */
  readonly #timers = new Map<string, { timeout: NodeJS.Timeout; round: Round }>()
  readonly #runs = new Set<Run>()
  /** Whose last run has failed, by session. */
  readonly #failing = new Map<string, Set<string>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  // ---- what is said in the channel

  handleMessage(message: ChannelMessage, { authorDisplayName }: { authorDisplayName: string }): void {
    if (!message.body.trim()) return
    const session = this.#findActiveSession(message.channelId)
    if (message.authorKind === 'agent') {
      if (session?.consensusState.participants.includes(message.authorId)) this.#hearParticipant(session, message)
      return
    }
    const words = toPlainWords(message.body)
    const paused = session ? null : this.#findPausedSession(message.channelId)
    if (session) this.#steer(session, words)
    else if (paused) this.#resumeIfAsked(paused, words)
    else if (message.parentMessageId === null && isDeliberationStartIntent(words))
      this.#open(message, authorDisplayName)
  }

  #steer(session: DeliberationSession, words: string): void {
    if (isDeliberationStopIntent(words)) this.closeSession(session.id)
    else if (isDeliberationPauseIntent(words)) this.pauseSession(session.id, 'paused by user request')
    else this.#startRound(session, { reason: looksLikeContinuation(words) ? 'user-follow-up' : 'user-contribution' })
  }

  #resumeIfAsked(session: DeliberationSession, words: string): void {
    if (isDeliberationStopIntent(words)) this.closeSession(session.id)
    else if (looksLikeContinuation(words) || isDeliberationStartIntent(words)) {
      this.resumeSession(session.id, 'user-follow-up')
    }
  }

  #open({ id, channelId, body }: ChannelMessage, authorDisplayName: string): void {
    const { deliberationStore, settings, now } = this.#dependencies
    const participantAgentIds = this.#eligibleAgentIds(channelId)
    if (participantAgentIds.length === 0) return
    const session = deliberationStore.createDeliberationSession({
      channelId,
      rootMessageId: id,
      goal: cutText(body.trim(), MAX_GOAL_LENGTH),
      participantAgentIds,
      expiresAt: now() + settings.maxDurationMs,
    })
    this.#broadcast(session)
    this.#startRound(session, { reason: `started-by-${authorDisplayName}` })
  }

  #hearParticipant(session: DeliberationSession, { id, authorId, body }: ChannelMessage): void {
    if (session.status === 'concluding') {
      const runs = this.#runsOf(session)
      // All worked at the last round at the same time. What they still say in it would end the talk without a decision.
      const isWriting = runs.every((run) => run.isConclusion === (run.agentId === authorId))
      const isAwaited = this.#timers.has(session.id) || runs.some((run) => run.isConclusion)
      if (isWriting || !isAwaited) this.markConclusionPosted(session.id, authorId, id)
      return
    }
    const { position, kind } = classifyDeliberationStance(toPlainWords(body))
    const blockingIssue = position === 'block' ? cutText(body.trim(), MAX_BLOCKING_ISSUE_LENGTH) : null
    this.#record(session, {
      agentId: authorId,
      messageId: id,
      position,
      blockingIssue,
      kind,
      ...findDeclaredPosition(session, authorId),
    })
  }

  // ---- what the agents report

  recordPositionFromAgent({
    sessionId,
    agentId,
    position,
    blockingIssue = null,
    messageId = null,
    kind = 'stance',
  }: Pick<Contribution, 'agentId' | 'position'> & Partial<Contribution> & { sessionId: string }): DeliberationSession {
    const session = this.#requireSession(sessionId)
    if (!isUnderWay(session)) return session
    this.#record(session, { agentId, position, blockingIssue, messageId, kind })
    return this.#requireSession(sessionId)
  }

  /** Also ends a deliberation that has not come to a consensus, or was paused. */
  markConclusionPosted(sessionId: string, agentId: string, messageId: string): DeliberationSession {
    const session = this.#requireSession(sessionId)
    if (isOver(session)) return session
    const { deliberationStore, channelStore, now } = this.#dependencies
    this.#clearTimer(sessionId)
    return channelStore.runInChannelTransaction(() => {
      deliberationStore.addDeliberationTurn({ sessionId, agentId, messageId, kind: 'conclusion', position: 'support' })
      const position = { position: 'support', blockingIssue: null, messageId, updatedAt: now() } as const
      return this.#update(sessionId, {
        status: 'concluded',
        conclusionMessageId: messageId,
        consensusState: withPosition(session.consensusState, agentId, position),
      })
    })
  }

  #record(session: DeliberationSession, { agentId, ...contribution }: Contribution): void {
    const { channelStore, deliberationStore, now, settings } = this.#dependencies
    const { kind, ...position } = contribution
    const { participants } = session.consensusState
    const consensusState = withPosition(
      { ...session.consensusState, participants: [...new Set([...participants, agentId])] },
      agentId,
      { ...position, updatedAt: now() },
    )
    const recorded = channelStore.runInChannelTransaction(() => {
      deliberationStore.addDeliberationTurn({ sessionId: session.id, agentId, kind, ...position })
      return this.#update(session.id, { consensusState })
    })

    if (now() >= session.expiresAt) this.#expire(recorded)
    else if (consensusState.turnCount >= settings.maxTurns) {
      this.pauseSession(session.id, `safety pause after ${settings.maxTurns} deliberation turns`)
    } else if (hasDeliberationConsensus(consensusState, this.#findPresent(recorded))) {
      const concluding = this.#update(session.id, { status: 'concluding' })
      // Whoever writes the conclusion may record its position too, and would be asked for another one each time.
      const isConcluding = this.#runsOf(session).some((run) => run.isConclusion && run.agentId === agentId)
      if (!isConcluding) this.#startRound(concluding, { reason: `consensus-after-${agentId}`, isConclusion: true })
    } else {
      this.#startRoundSoon(recorded, { reason: `continue-after-${agentId}` })
    }
  }

  /** For a run that had to wait: after a stop, a pause or the conclusion nobody needs it any more. */
  isUnderWay(sessionId: string): boolean {
    const session = this.#dependencies.deliberationStore.getDeliberationSession(sessionId)
    return session !== null && isUnderWay(session)
  }

  /** The user has ended it, or deleted its question, and wants to hear no more of it, also from those still at work. */
  wasStopped(sessionId: string): boolean {
    const session = this.#dependencies.deliberationStore.getDeliberationSession(sessionId)
    return session === null || session.status === 'closed'
  }

  // ---- what the user does

  pauseSession(sessionId: string, reason = 'paused'): DeliberationSession {
    const { consensusState } = this.#requireSession(sessionId)
    this.#clearTimer(sessionId)
    return this.#update(sessionId, { status: 'paused', consensusState: { ...consensusState, pausedReason: reason } })
  }

  resumeSession(sessionId: string, reason = 'user-resume'): DeliberationSession {
    const session = this.#requireSession(sessionId)
    if (isOver(session)) return session
    const resumed = this.#update(sessionId, {
      status: 'active',
      consensusState: withoutPause(session.consensusState),
    })
    this.#startRound(resumed, { reason })
    return this.#requireSession(sessionId)
  }

  closeSession(sessionId: string): DeliberationSession {
    this.#requireSession(sessionId)
    this.#clearTimer(sessionId)
    return this.#update(sessionId, { status: 'closed' })
  }

  /** Starts no further rounds, as when another user signs in. The deliberations themselves stay as they are. */
  close(): void {
    for (const sessionId of [...this.#timers.keys()]) this.#clearTimer(sessionId)
    this.#runs.clear()
    this.#failing.clear()
  }

  // ---- rounds

  /** In place of a round that was to come later. */
  #startRound(session: DeliberationSession, round: Round): void {
    this.#schedule(session, round, 0)
  }

  /** Several posts in a short time lead to one round. */
  #startRoundSoon(session: DeliberationSession, round: Round): void {
    const pending = this.#timers.get(session.id)
    if (!pending) this.#schedule(session, round, this.#dependencies.settings.debounceMs)
    else if (!round.isRepeated) pending.round.isRepeated = false
  }

  #schedule(session: DeliberationSession, wanted: Round, delayMs: number): void {
    if (!isUnderWay(session)) return
    if (this.#dependencies.now() >= session.expiresAt) {
      this.#expire(session)
      return
    }
    this.#clearTimer(session.id)
    const round = { ...wanted }
    const timeout = setTimeout(() => {
      this.#timers.delete(session.id)
      try {
        this.#runRound(session.id, round)
      } catch (error) {
        this.#dependencies.log(`[channel-deliberation] schedule failed: ${errorMessage(error)}`)
      }
    }, delayMs)
    this.#timers.set(session.id, { timeout, round })
  }

  #runRound(sessionId: string, round: Round): void {
    const { deliberationStore, now } = this.#dependencies
    const session = deliberationStore.getDeliberationSession(sessionId)
    if (!session || !isUnderWay(session)) return
    if (now() >= session.expiresAt) {
      this.#expire(session)
      return
    }
    const eligible = this.#eligibleAgentIds(session.channelId, session.consensusState.participants)
    if (eligible.length === 0) {
      this.pauseSession(sessionId, NOBODY_ABLE)
    } else if (round.isConclusion) {
      this.#askForConclusion(session, eligible, round)
    } else if (session.consensusState.participants.length > 1 && eligible.length < 2) {
      this.pauseSession(sessionId, 'only one eligible participant remains; pausing to avoid a one-agent loop')
    } else {
      this.#askParticipants(session, eligible, round)
    }
  }

  #askForConclusion(session: DeliberationSession, eligible: string[], { reason }: Round): void {
    // The last supporter posts, and then also records its position: both times there is consensus.
    const unfinished = this.#runsOf(session).find(({ isConclusion }) => isConclusion)
    if (unfinished) {
      unfinished.hasMissedRound = true
      return
    }
    const { positions } = session.consensusState
    const able = eligible.filter((agentId) => !this.#failing.get(session.id)?.has(agentId))
    const synthesizer = able.find((agentId) => positions[agentId]?.position === 'support') ?? able[0]
    if (!synthesizer) {
      this.pauseSession(session.id, NOBODY_ABLE)
      return
    }
    const briefing = this.#beginRound(session, reason)
    void this.#run(briefing, synthesizer, buildConclusionTask(briefing), true)
  }

  /** An agent that still works for an earlier round is not asked again: its runs would queue up, and go on after a stop. */
  #askParticipants(session: DeliberationSession, eligible: string[], { reason, isRepeated }: Round): void {
    const unfinished = this.#runsOf(session)
    // Agents that have nothing to say would otherwise keep each other at work for ever.
    if (!isRepeated) for (const run of unfinished) run.hasMissedRound = true
    const free = eligible.filter((agentId) => !unfinished.some((run) => run.agentId === agentId))
    if (free.length === 0) return
    const briefing = this.#beginRound(session, reason)
    const taskOf = buildRoundTasks(briefing)
    for (const agentId of free) void this.#run(briefing, agentId, taskOf(agentId), false)
  }

  #beginRound({ id, channelId, round, consensusState }: DeliberationSession, reason: string): DeliberationBriefing {
    const { channelStore, listAgents, now, settings } = this.#dependencies
    const session = this.#update(id, {
      round: round + 1,
      consensusState: { ...consensusState, lastScheduledAt: now() },
    })
    const names = new Map(listAgents().map((agent) => [agent.id, agent.name]))
    return {
      session,
      channelName: channelStore.getChannel(channelId)?.name ?? channelId,
      reason,
      getName: (agentId) => names.get(agentId) ?? agentId,
      messages: channelStore.listMessages(channelId, { limit: MESSAGES_TO_SHOW, newestFirst: true }).reverse(),
      settings,
    }
  }

  async #run({ session, channelName }: DeliberationBriefing, agentId: string, task: string, isConclusion: boolean) {
    const { executeAgent, log } = this.#dependencies
    const { id, channelId, rootMessageId, round } = session
    const run: Run = { sessionId: id, agentId, isConclusion, hasMissedRound: false }
    this.#runs.add(run)
    const failing = this.#failing.get(id) ?? new Set()
    this.#failing.set(id, failing)
    try {
      await executeAgent(agentId, task, {
        source: 'channel_deliberation',
        requestedBy: 'channel',
        priority: isConclusion ? 5 : 2,
        dedupeKey: `deliberation:${id}:${round}:${agentId}:${isConclusion ? 'conclude' : 'round'}`,
        metadata: {
          channelContext: {
            channelId,
            messageId: rootMessageId,
            parentMessageId: null,
            channelName,
            deliberationSessionId: id,
          },
        },
      })
      if (isConclusion && this.#requireSession(id).status === 'concluding') {
        throw new Error('it has written no conclusion') // its budget may be spent
      }
      failing.delete(agentId)
    } catch (error) {
      failing.add(agentId)
      run.hasMissedRound ||= isConclusion // somebody else writes it
      log(`[channel-deliberation] executeAgent ${agentId} failed: ${errorMessage(error)}`)
    }
    if (this.#runs.delete(run) && run.hasMissedRound) this.#makeUpFor(run)
  }

  /** By then the conclusion stands in the channel, unless the agent has failed to write one. */
  #makeUpFor({ sessionId, agentId, isConclusion }: Run): void {
    const { deliberationStore, log } = this.#dependencies
    try {
      const session = deliberationStore.getDeliberationSession(sessionId)
      const reason = `continue-after-${agentId}`
      if (session?.status === 'active') this.#startRoundSoon(session, { reason, isRepeated: true })
      else if (session && isConclusion) this.#startRoundSoon(session, { reason, isConclusion })
    } catch (error) {
      log(`[channel-deliberation] schedule failed: ${errorMessage(error)}`)
    }
  }

  #runsOf({ id }: DeliberationSession): Run[] {
    return [...this.#runs].filter(({ sessionId }) => sessionId === id)
  }

  #clearTimer(sessionId: string): void {
    clearTimeout(this.#timers.get(sessionId)?.timeout)
    this.#timers.delete(sessionId)
  }

  // ---- below

  /** Members of the channel that can work, in the order of the agents' list; with participants, only these. */
  #eligibleAgentIds(channelId: string, participants?: readonly string[]): string[] {
    const { channelStore, listAgents } = this.#dependencies
    const members = new Set(channelStore.listChannelMembers(channelId).map(({ agentId }) => agentId))
    return listAgents()
      .filter(({ id, status }) => id !== USER_MEMBER_ID && members.has(id) && !UNABLE.includes(status))
      .map(({ id }) => id)
      .filter((id) => participants?.includes(id) ?? true)
  }

  /** Who was paused or taken out meanwhile, or has no model, can't agree, and would keep the others at it for ever. */
  #findPresent({ id, channelId, consensusState }: DeliberationSession): readonly string[] {
    const { participants, positions } = consensusState
    const failing = this.#failing.get(id)
    const present = this.#eligibleAgentIds(channelId, participants).filter(
      (agentId) => positions[agentId] || !failing?.has(agentId), // what it has said stands
    )
    return present.length > 1 ? present : participants // nobody decides alone what was to be decided together
  }

  #findActiveSession(channelId: string): DeliberationSession | null {
    return this.#inTime(this.#dependencies.deliberationStore.getActiveDeliberationSession(channelId))
  }

  #findPausedSession(channelId: string): DeliberationSession | null {
    const sessions = this.#dependencies.deliberationStore.listDeliberationSessions(channelId, {
      limit: SESSIONS_TO_RESUME,
    })
    return this.#inTime(sessions.find(({ status }) => status === 'paused') ?? null)
  }

  /** One whose time is over ends here: it must not swallow what the user says days later. */
  #inTime(session: DeliberationSession | null): DeliberationSession | null {
    if (!session || this.#dependencies.now() < session.expiresAt) return session
    this.#expire(session)
    return null
  }

  #requireSession(sessionId: string): DeliberationSession {
    const session = this.#dependencies.deliberationStore.getDeliberationSession(sessionId)
    if (!session) throw new Error(`deliberation session not found: ${sessionId}`)
    return session
  }

  #expire({ id, consensusState }: DeliberationSession): void {
    this.#clearTimer(id)
    this.#update(id, { status: 'expired', consensusState: { ...consensusState, pausedReason: EXPIRED } })
  }

  #update(
    sessionId: string,
    patch: Parameters<DeliberationStore['updateDeliberationSession']>[1],
  ): DeliberationSession {
    const session = this.#dependencies.deliberationStore.updateDeliberationSession(sessionId, patch)
    this.#broadcast(session)
    return session
  }

  #broadcast(session: DeliberationSession): void {
    this.#dependencies.broadcastToWindows('channel:deliberation-updated', session)
  }
}

function isUnderWay({ status }: DeliberationSession): boolean {
  return status === 'active' || status === 'concluding'
}

function isOver({ status }: DeliberationSession): boolean {
  return status === 'concluded' || status === 'closed' || status === 'expired'
}

/** An agent may declare its position first and then give its reasons, in words that tell nothing of it or sound like another. */
function findDeclaredPosition({ consensusState }: DeliberationSession, agentId: string) {
  const { positions, lastScheduledAt } = consensusState
  const own = positions[agentId]
  if (!own || own.messageId !== null || own.updatedAt < (lastScheduledAt ?? 0)) return undefined
  return { position: own.position, blockingIssue: own.blockingIssue }
}
