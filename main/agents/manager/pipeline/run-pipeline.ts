/**
 * Every run of every agent passes here, whoever asks for it: it waits in the agent's queue until the run before has ended, is
 * tried again where that may help, and its outcome is written down and told to those who wait for it.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import type { ChannelDeliberationEngine } from '../../../channels/index.ts'
import { lacksService } from '../../../providers/failure-texts.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import { isUserChatEvent } from '../../runtime/run-source.ts'
import { hasUnreadTasks, listUnreadInbox, UNREAD_TASKS } from '../../runtime/tasks/inbox.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { AgentDeliveries } from '../organisation.ts'
import type { RunJob, RunJobOptions } from '../queue/run-job.ts'
import { type NoteServices, noteUndoneRun } from './note-undone-run.ts'
import { readRunTaskOptions } from './read-run-task-options.ts'
import type { RunEnd } from './run-ledger.ts'
import {
  comesOnce,
  getRetryDelayMs,
  isAskedByUser,
  isInboxRun,
  lacksNetwork,
  shouldRetryRun,
  wakesAgent,
} from './run-rules.ts'
import type { RunTaskOptions } from './run-task-options.ts'
import { RunWaiters } from './run-waiters.ts'
import type { RunEndedEvent } from './wake-on-completion.ts'

const MAX_FAILURES = 3
const STOPPED = 'Agent was stopped during execution.'
const OVER_BUDGET = 'Daily token budget exceeded.'
const OVERTAKEN = 'The deliberation has ended or is paused.'
const ALREADY_READ = 'Its messages were read in the run before.'

type Dependencies = NoteServices & {
  agents: LoadedAgents
  /** `answered`: what a run that was cut off had answered by then. Only the rest is done. */
  runAgentTask: (
    agent: LoadedAgent,
    task: string,
    options: RunTaskOptions,
    answered?: AgentRunResult,
  ) => Promise<AgentRunResult>
  /** Starts again what a load would start. */
  startTriggers: (agent: LoadedAgent) => void
  /** Sees to it that who was asked to review a delivery has decided on it. `result` is null for a run that was not done. */
  ensureReviewRequestMadeDecision: (agent: LoadedAgent, job: RunJob, result: AgentRunResult | null) => Promise<void>
  notifyRunEnded: (event: RunEndedEvent) => void
  agentDeliveries: Pick<AgentDeliveries, 'tellUnfinishedRun'>
  broadcastStatus: (agent: LoadedAgent) => void
  others: () => { channelDeliberationEngine: Pick<ChannelDeliberationEngine, 'isUnderWay'> }
  broadcastToWindows: PushToPages
  log: (message: string) => void
}

type Outcome =
  | { status: 'completed'; result: AgentRunResult }
  | { status: 'blocked'; reason: string; result: AgentRunResult }
  | { status: 'failed'; error: string }

export class RunPipeline {
  readonly #dependencies: Dependencies
  readonly #waiters = new RunWaiters()
  readonly #atWork = new Set<LoadedAgent>()
  #retries = new AbortController()
  /** Runs that need the user's keys stay in their queues meanwhile. Whoever ends this starts them. */
  waitsForModels = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The run is in the file of the queue when this returns, and the promise settles when it has ended. */
  async executeAgent(agentId: string, task: string, options: RunJobOptions = {}): Promise<AgentRunResult> {
    const { agents, startTriggers, broadcastStatus } = this.#dependencies
    const agent = agents.require(agentId)
    const status = agent.refreshStatus()
    const rests = status === 'stopped' || status === 'failed' || status === 'paused'
    const isWoken = rests && wakesAgent(options)
    if (isWoken) this.#wake(agent, options)
    else if (rests && !(agent.waitsForBudget && comesOnce(options))) {
      return { output: `Agent is ${status}.`, tokensUsed: 0 }
    }
    if (agent.isQuiet && (isAskedByUser(options) || (options.source ?? 'direct') === 'direct')) startTriggers(agent)
    const { queue, runState, idempotency } = agent
    if (options.dedupeKey?.trim() && idempotency.has(options.dedupeKey)) {
      return { output: 'Duplicate wake suppressed.', tokensUsed: 0 }
    }
    const { job } = queue.enqueue(task, options)
    // They came while it rested, and woke nobody.
    if (isWoken && hasUnreadTasks(agent.agentDir)) queue.enqueue(UNREAD_TASKS, { source: 'agent_message' })
    runState.syncQueueDepth(queue.getQueuedCount())
    const end = this.#waiters.waitForJobCompletion(agent, job.id)
    broadcastStatus(agent)
    if (agent.config.status !== 'paused') this.processRunQueue(agent)
    return end
  }

  /** For a run that was asked for before the app was started. */
  waitForRun(agent: LoadedAgent, jobId: string): Promise<AgentRunResult> {
    return this.#waiters.waitForJobCompletion(agent, jobId)
  }

  /** Works off the agent's queue, unless that is being done already. */
  processRunQueue(agent: LoadedAgent): void {
    if (this.#atWork.has(agent) || this.waitsForKeys(agent)) return
    this.#processJobs(agent).catch((error) =>
      this.#dependencies.log(`[run-queue] Processor failed for ${agent.config.id}: ${errorMessage(error)}`),
    )
  }

  /** A coding CLI has its own. */
  waitsForKeys({ config: { adapterType = 'openai_inprocess' } }: LoadedAgent): boolean {
    return this.waitsForModels && adapterType === 'openai_inprocess'
  }

  /** Runs that still wait are not done, and say why. */
  blockQueuedRuns(agent: LoadedAgent, reason: string, mayWait?: (job: RunJob) => boolean): void {
    if (!agent.hasRuns) return
    const { config, queue, runState, ledger } = agent
    const blocked = queue.markQueuedBlocked(reason, mayWait)
    const last = blocked.at(-1)
    if (last) runState.markBlocked(last.id, last.source, queue.getQueuedCount(), reason)
    else runState.syncQueueDepth(queue.getQueuedCount())
    for (const job of blocked) {
      const result = job.result ?? { output: reason, tokensUsed: 0 }
      const finishedAt = job.finishedAt ?? this.#dependencies.now()
      ledger.append(config.id, job, { status: 'blocked', finishedAt, output: result.output, error: reason })
      void this.ensureReviewed(agent, job, null)
      this.#waiters.resolveJobWaiters(config.id, job.id, { ...result, wasStopped: true, isReason: true })
    }
  }

  /** A crash of the app has cut it off, and it is not made again. */
  endLostRun(agent: LoadedAgent, job: RunJob): void {
    void this.ensureReviewed(agent, job, null)
    this.#reportTasks(agent, job, 'failed', 'Cut off when the app ended. A part of it may be done.')
  }

  /** If the run was a review, somebody has to decide: the reviewer or, when it was not done, the user. */
  async ensureReviewed(agent: LoadedAgent, job: RunJob, result: AgentRunResult | null): Promise<void> {
    const { ensureReviewRequestMadeDecision, log } = this.#dependencies
    await ensureReviewRequestMadeDecision(agent, job, result).catch((error) =>
      log(`[review] no decision of ${agent.config.id} was ensured: ${errorMessage(error)}`),
    )
  }

  /** For the callers of an agent that is deleted. */
  answerCallers(agentId: string, output: string): void {
    this.#waiters.answerAll(agentId, output)
  }

  /** The account is left or the app quits: what comes back from now on belongs to nobody. */
  shutdown(): void {
    this.#retries.abort()
    this.#retries = new AbortController()
  }

  /** An answer would let the callers go on in the next account. */
  forgetCallers(): void {
    this.#waiters.forgetAll()
  }

  #wake(agent: LoadedAgent, options: RunJobOptions) {
    agent.isQuiet = true // its heartbeat may have given up, and files that it was to watch since it failed are not watched
    agent.config.status = 'idle'
    if (options.source !== 'channel_deliberation' || isAskedByUser(options)) agent.consecutiveFailures = 0
    agent.save()
  }

  // ---- one run after the other

  /** Whoever asks for a run right after the last look at the queue has to find that nobody is at work. */
  async #processJobs(agent: LoadedAgent): Promise<void> {
    const { config, queue, runState } = agent
    this.#atWork.add(agent)
    try {
      while (!agent.isClosed) {
        const waitsForBudget = (job: RunJob) => comesOnce(job) && hasSpentBudget(agent)
        const next = queue.peekNext(waitsForBudget) // who asks for a run hears at once why there is none
        if (next && hasNothingToRead(agent, next)) {
          this.#leaveOut(agent, next)
          continue
        }
        const waits = next && waitsForBudget(next)
        if (waits) this.#pauseUntilTomorrow(agent, next)
        const rests = waits || config.status === 'stopped' || config.status === 'failed'
        const job = next && !rests ? queue.markRunning(next.id) : undefined
        if (!job) {
          runState.syncQueueDepth(queue.getQueuedCount())
          return this.#leaveQueue(agent)
        }
        runState.markRunning(job.id, job.source, queue.getQueuedCount(), job.startedAt)
        this.#dependencies.broadcastStatus(agent)

        const outcome = await this.#runJob(agent, job)
        if (agent.isClosed) return // the job stays as it is, and runs again when the account is back
        const goesOn = await this.#recordOutcome(agent, job, outcome)
        if (!goesOn) return this.#leaveQueue(agent)
        this.#dependencies.broadcastStatus(agent)
      }
    } finally {
      this.#atWork.delete(agent)
    }
  }

  /** The agent stands as its last run has left it. */
  #leaveOut({ config, queue }: LoadedAgent, { id }: RunJob) {
    const result = { output: ALREADY_READ, tokensUsed: 0 }
    queue.markBlocked(id, ALREADY_READ, result)
    this.#waiters.resolveJobWaiters(config.id, id, result)
  }

  #pauseUntilTomorrow(agent: LoadedAgent, next: RunJob) {
    agent.config.status = 'paused'
    agent.save()
    this.#tellUnfinished(agent, next, OVER_BUDGET)
  }

  /** What is left waits for the next run that is asked for. Nobody waits with it. */
  #leaveQueue(agent: LoadedAgent) {
    const { config, queue } = agent
    if (agent.isClosed) return
    if (queue.getQueuedCount() > 0) this.#waiters.answerAll(config.id, `Agent is ${config.status}.`)
    this.#dependencies.broadcastStatus(agent)
  }

  async #runJob(agent: LoadedAgent, job: RunJob): Promise<Outcome> {
    const { runAgentTask } = this.#dependencies
    const options = readRunTaskOptions(job)
    if (this.#isOvertaken(options)) {
      return { status: 'blocked', reason: OVERTAKEN, result: { output: OVERTAKEN, tokensUsed: 0 } }
    }
    const others = isInboxRun(job) ? agent.queue.listOpen().filter(isInboxRun) : null
    const result = await runAgentTask(agent, job.task, options, job.result).catch(
      (error): AgentRunResult => ({ output: '', tokensUsed: 0, error: errorMessage(error) }),
    )
    const { status } = agent.config
    if (status === 'stopped' || result.wasStopped) {
      const said: AgentRunResult = result.output ? result : { ...result, output: STOPPED, isReason: true }
      return { status: 'blocked', reason: STOPPED, result: { ...said, wasStopped: true } }
    }
    if (result.error !== undefined) return { status: 'failed', error: result.error }
    if (status === 'paused') return { status: 'blocked', reason: OVER_BUDGET, result }
    if (status === 'failed') return { status: 'failed', error: result.output || 'Agent execution failed' }
    if (others) agent.spareRuns = new Set(others.map(({ id }) => id))
    if (!agent.isClosed) await this.ensureReviewed(agent, job, result)
    return { status: 'completed', result }
  }

  /** What waited in a queue, or was cut off by the end of the app, must not go on with what the user has stopped. */
  #isOvertaken({ source, channelContext }: RunTaskOptions): boolean {
    const sessionId = channelContext?.deliberationSessionId
    if (source !== 'channel_deliberation' || !sessionId) return false
    return !this.#dependencies.others().channelDeliberationEngine.isUnderWay(sessionId)
  }

  // ---- how it ended

  /** False when the agent does not go on with its queue. */
  async #recordOutcome(agent: LoadedAgent, job: RunJob, outcome: Outcome): Promise<boolean> {
    if (outcome.status === 'completed') this.#recordCompleted(agent, job, outcome.result)
    else if (outcome.status === 'blocked') this.#recordBlocked(agent, job, outcome.reason, outcome.result)
    else return await this.#recordFailed(agent, job, outcome.error)
    const { status } = agent.config
    return status !== 'stopped' && status !== 'paused'
  }

  #recordCompleted(agent: LoadedAgent, job: RunJob, result: AgentRunResult) {
    const { config, queue, runState, idempotency } = agent
    const { output, unanswered } = result
    const status = unanswered === undefined ? 'completed' : 'failed'
    const toldAgentIds = this.#reportTasks(agent, job, status, output)
    queue.markCompleted(job.id, result)
    if (unanswered === undefined) {
      if (job.dedupeKey) idempotency.remember(job.dedupeKey)
      runState.markCompleted(job.id, job.source, queue.getQueuedCount())
      agent.consecutiveFailures = 0
    } else runState.markFailed(job.id, job.source, queue.getQueuedCount())
    this.#appendToLedger(agent, job, { status, output, error: unanswered })
    this.#notifyRunEnded(agent, job, { status, finalReply: output, toldAgentIds })
    if (unanswered !== undefined) this.#tellUnfinished(agent, job, unanswered)
    this.#waiters.resolveJobWaiters(config.id, job.id, result)
  }

  #recordBlocked(agent: LoadedAgent, job: RunJob, reason: string, result: AgentRunResult) {
    const { config, queue, runState } = agent
    queue.markBlocked(job.id, reason, result)
    runState.markBlocked(job.id, job.source, queue.getQueuedCount(), reason)
    this.#appendToLedger(agent, job, { status: 'blocked', output: result.output, error: reason })
    if (reason === OVER_BUDGET) {
      this.#tellUnfinished(agent, job, reason)
      if (isUserChatEvent(job.source, job.requestedBy)) this.#noteUnread(agent, job)
    }
    void this.ensureReviewed(agent, job, null)
    this.#waiters.resolveJobWaiters(config.id, job.id, result)
  }

  /** Or it would ask the next day what the user has answered. */
  #noteUnread(agent: LoadedAgent, job: RunJob) {
    try {
      noteUndoneRun(agent, job, 'Not read then: the tokens of that day were used up.', this.#dependencies)
    } catch (error) {
      this.#dependencies.log(`[agent-continuity] failed for ${agent.config.id}: ${errorMessage(error)}`)
    }
  }

  async #recordFailed(agent: LoadedAgent, job: RunJob, error: string): Promise<boolean> {
    const { queue, runState } = agent
    // After a night without a network, the whole team would be paused.
    if (!lacksService(error)) agent.consecutiveFailures++
    if (agent.consecutiveFailures >= MAX_FAILURES) {
      this.#pauseAfterFailures(agent)
      this.#endFailed(
        agent,
        job,
        error,
        `Auto-paused after ${agent.consecutiveFailures} consecutive failures: ${error}`,
      )
      return false
    }
    if (!shouldRetryRun(job.source, job.attemptCount, error)) {
      this.#endFailed(agent, job, error, error)
      return true
    }
    queue.requeue(job.id, error)
    runState.markRetrying(job.id, job.source, queue.getQueuedCount())
    this.#dependencies.broadcastStatus(agent)
    await delay(getRetryDelayMs(job.attemptCount, error), undefined, { signal: this.#retries.signal }).catch(() => {})
    if (!agent.isClosed) runState.syncQueueDepth(queue.getQueuedCount())
    return true
  }

  #pauseAfterFailures(agent: LoadedAgent) {
    const { broadcastToWindows, log } = this.#dependencies
    const { config, consecutiveFailures: failures } = agent
    log(`[STABILITY] Auto-paused agent "${config.name}" after ${failures} consecutive failures`)
    config.status = 'paused'
    agent.save()
    broadcastToWindows('tarvio:agent-auto-paused', { agentId: config.id, agentName: config.name, failures })
  }

  #endFailed(agent: LoadedAgent, job: RunJob, error: string, report: string) {
    const { config, queue, runState } = agent
    const toldAgentIds = this.#reportTasks(agent, job, 'failed', report)
    queue.markFailed(job.id, error)
    runState.markFailed(job.id, job.source, queue.getQueuedCount())
    this.#appendToLedger(agent, job, { status: 'failed', error: report })
    void this.ensureReviewed(agent, job, null)
    this.#notifyRunEnded(agent, job, { status: 'failed', finalReply: report, toldAgentIds })
    this.#tellUnfinished(agent, job, report)
    this.#waiters.rejectJobWaiters(config.id, job.id, error)
  }

  /** After a night without a network, all that was not done by the clock would be told at once. */
  #tellUnfinished({ config }: LoadedAgent, job: RunJob, reason: string) {
    if (!isAskedByUser(job) && lacksNetwork(reason)) return
    this.#dependencies.agentDeliveries.tellUnfinishedRun(config.id, job.source, reason)
  }

  /**
   * To those who have handed them to the agent, where it has not done so itself; answers the ids of all who were told. The run still
   * counts as the one in progress, so that the wakes which have led to it are known.
   */
  #reportTasks(
    { config, runtime, queue, isAtRest }: LoadedAgent,
    job: RunJob,
    status: 'completed' | 'failed',
    lastAnswer: string,
  ): string[] {
    if (!isInboxRun(job)) return []
    try {
      const hasRunToCome = !isAtRest && queue.listOpen().some((other) => other.id !== job.id && isInboxRun(other))
      runtime?.tasks.reportLastAnswer(status, lastAnswer, hasRunToCome)
      return runtime?.tasks.listToldOwners(job.startedAt) ?? []
    } catch (error) {
      this.#dependencies.log(`[run-queue] nobody was told how the tasks of ${config.id} ended: ${errorMessage(error)}`)
      return []
    }
  }

  #appendToLedger({ config, ledger }: LoadedAgent, job: RunJob, end: Omit<RunEnd, 'finishedAt'>) {
    ledger.append(config.id, job, { ...end, finishedAt: this.#dependencies.now() })
  }

  #notifyRunEnded(
    { config }: LoadedAgent,
    job: RunJob,
    { finalReply, ...end }: Pick<RunEndedEvent, 'status' | 'finalReply' | 'toldAgentIds'>,
  ) {
    this.#dependencies.notifyRunEnded({
      ...end,
      agentId: config.id,
      runId: job.id,
      finalReply: finalReply || null,
      upstreamWakeChainDepth: job.wakeChainDepth ?? 0,
    })
  }
}

function hasSpentBudget({ config, tokensToday, hasTokenLimit }: LoadedAgent): boolean {
  return hasTokenLimit && tokensToday >= config.budget.perDayTokens
}

/** Several may have written while the agent was at work. The first run reads it all; the next would do that work once more. */
function hasNothingToRead(agent: LoadedAgent, job: RunJob): boolean {
  return agent.spareRuns.has(job.id) && listUnreadInbox(agent.agentDir).length === 0
}
