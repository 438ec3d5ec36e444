/** The user writes to an agent, in its chat or in the thread of a delivery. */
import { existsSync } from 'node:fs'
import type { PushToPages } from '../../../../window-bridge/messages.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { cutText } from '../../../cut-text.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import { RUN_STOPPED, requireAnswer } from '../../runtime/run/require-answer.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import { RunTranscriptLog } from '../../runtime/transcripts/run-transcript-log.ts'
import type { LoadedAgent, LoadedAgents } from '../loaded-agents.ts'
import type { AgentDeliveries, DeliveryThreads } from '../organisation.ts'
import { readRunTaskOptions } from '../pipeline/read-run-task-options.ts'
import type { RunPipeline } from '../pipeline/run-pipeline.ts'
import { isAskedByUser } from '../pipeline/run-rules.ts'
import type { RunJob, RunJobOptions } from '../queue/run-job.ts'
import { DEFAULT_ORG_ID } from '../record/agent-defaults.ts'
import type { UserInbox } from './user-inbox.ts'

const USUAL_COLOR = '#7c8cff'
const SHOWN_OF_DELIVERY = 2_000
const NO_REPLY = '(no reply produced — the run completed without text output. Try asking again.)'
const APP_ENDED = 'Tarvio ended before there was an answer. Try asking again.'

const IN_CHAT = { source: 'agent_message', requestedBy: 'user' } as const

type ReplyTo = { id: string; threadId: string }
type Origin = {
  replyTo?: ReplyTo
  externalContext?: ExternalContext
  /** False once nobody would bring the user the answer: a chat writes for them, and may not wait. */
  isAwaited?: () => boolean
}

type Dependencies = {
  agents: LoadedAgents
  agentDeliveries: Pick<AgentDeliveries, 'tellLateAnswer' | 'tellUnfinishedRun'>
  userInbox: Pick<UserInbox, 'add'>
  deliveryThreads: DeliveryThreads
  executeAgent: (agentId: string, task: string, options: RunJobOptions) => Promise<AgentRunResult>
  waitForRun: RunPipeline['waitForRun']
  /** In the chat with the agent. */
  tellUser: (agentId: string, content: string) => void
  broadcastToWindows: PushToPages
  now: () => number
  log: (message: string) => void
}

export class UserMessages {
  readonly #dependencies: Dependencies
  /** How many messages of the user each agent is answering. */
  readonly #chatReplies = new Map<string, number>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Rejects when the run fails. In a thread the user reads that as well. */
  async messageAgent(
    agentId: string,
    text: string,
    { replyTo, externalContext, isAwaited }: Origin = {},
  ): Promise<AgentRunResult> {
    const origin = externalContext ? { externalContext } : {}
    const metadata = { ...(replyTo && { replyToDelivery: replyTo }), ...origin }
    const options: RunJobOptions = { ...IN_CHAT, priority: 1, ...origin, metadata }
    const run = () => this.#dependencies.executeAgent(agentId, text, options)
    if (replyTo) return this.#answerInThread(agentId, replyTo, run)
    const answer = this.#answerInChat(agentId, text, run)
    if (isAwaited) this.#tellWhoAsked(agentId, text, answer, isAwaited)
    return answer
  }

  /** The user may want to hear of the agent's work, on a phone for example. */
  #tellWhoAsked(agentId: string, text: string, answer: Promise<AgentRunResult>, isAwaited: () => boolean) {
    const { agentDeliveries, now } = this.#dependencies
    const askedAt = now()
    answer.then(requireAnswer).then(
      ({ output }) => {
        if (!isAwaited()) agentDeliveries.tellLateAnswer(agentId, text, output, askedAt)
      },
      (error) => {
        if (!isAwaited()) agentDeliveries.tellUnfinishedRun(agentId, 'direct', errorMessage(error))
      },
    )
  }

  /** What the user wrote before the app ended still waits in the agent's queue. Its answer gets to where it belongs. */
  resume(agent: LoadedAgent): void {
    const { waitForRun, tellUser } = this.#dependencies
    for (const job of agent.queue.listOpen().filter(isUserMessage)) {
      this.#answerLater(agent, job, () => waitForRun(agent, job.id))
    }
    for (const job of agent.lostRuns.filter(isUserMessage)) {
      if (job.metadata?.replyToDelivery) this.#answerLater(agent, job, () => Promise.reject(new Error(APP_ENDED)))
      else {
        this.#keepInChat(agent, job.task, job.enqueuedAt)
        tellUser(agent.config.id, APP_ENDED)
      }
    }
  }

  #answerLater({ config }: LoadedAgent, job: RunJob, run: () => Promise<AgentRunResult>) {
    const { replyToDelivery } = readRunTaskOptions(job)
    const answer = replyToDelivery
      ? this.#answerInThread(config.id, replyToDelivery, run, job.enqueuedAt)
      : this.#answerInChat(config.id, job.task, run, job.enqueuedAt)
    if (job.externalContext) this.#tellWhoAsked(config.id, job.task, answer, () => false)
    answer.catch(() => {}) // as its run has written down
  }

  /** The account is left, and its runs answer nobody any more. */
  clear(): void {
    this.#chatReplies.clear()
  }

  /** What it thinks on the way is then not shown beside its answer. */
  isChatReplyAgent(agentId: string): boolean {
    return this.#chatReplies.has(agentId)
  }

  async #answerInChat(
    agentId: string,
    text: string,
    run: () => Promise<AgentRunResult>,
    askedAt = this.#dependencies.now(),
  ): Promise<AgentRunResult> {
    const { agents, userInbox } = this.#dependencies
    const agent = agents.get(agentId)
    this.#countChatReply(agentId, 1)
    try {
      const result = await run()
      const { output, isReason } = result
      if (isReason && agent && !waits(agent, text)) this.#keepInChat(agent, text, askedAt, output)
      const config = agents.get(agentId)?.config
      if (output && config) userInbox.add({ ...config, color: config.color || USUAL_COLOR }, output)
      return result
    } finally {
      this.#countChatReply(agentId, -1)
    }
  }

  /** What the user wrote stands there once its run begins. Where there was none, the text would be gone with the page. */
  #keepInChat({ agentDir }: LoadedAgent, text: string, askedAt: number, reply = '') {
    if (!existsSync(agentDir)) return // the agent was deleted
    const transcript = new RunTranscriptLog({ ...this.#dependencies, agentDir })
    transcript.appendTask({ role: 'user', content: text, ...IN_CHAT }, null, askedAt)
    if (reply) transcript.append({ role: 'assistant', content: reply, ...IN_CHAT })
  }

  #countChatReply(agentId: string, change: 1 | -1) {
    const count = (this.#chatReplies.get(agentId) ?? 0) + change
    if (count > 0) this.#chatReplies.set(agentId, count)
    else this.#chatReplies.delete(agentId)
  }

  async #answerInThread(
    agentId: string,
    replyTo: ReplyTo,
    run: () => Promise<AgentRunResult>,
    askedAt = Number.POSITIVE_INFINITY,
  ) {
    const { deliveryThreads } = this.#dependencies
    const thread = deliveryThreads.listByThreadId(replyTo.threadId)
    const earlier = new Set(thread.filter(({ timestamp }) => timestamp <= askedAt).map(({ id }) => id))
    try {
      const result = await run()
      const { output, wasStopped, isReason } = result
      // Half an answer would pass for a finished one.
      const failure = isReason ? output : wasStopped && RUN_STOPPED
      const reply = failure ? describeFailure(failure) : output.trim() ? output : NO_REPLY
      this.#appendReply(agentId, replyTo, reply, earlier)
      return result
    } catch (error) {
      this.#appendReply(agentId, replyTo, describeFailure(errorMessage(error)), earlier)
      throw error
    }
  }

  /** Unless the agent has published its answer there itself. */
  #appendReply(agentId: string, { id, threadId }: ReplyTo, text: string, earlier: Set<string>) {
    const { agents, deliveryThreads, broadcastToWindows, now } = this.#dependencies
    const config = agents.get(agentId)?.config
    const hasAnswered = deliveryThreads
      .listByThreadId(threadId)
      .some((delivery) => !earlier.has(delivery.id) && delivery.sender !== 'user')
    if (!config || hasAnswered) return
    const content = deliveryThreads.cleanThreadReply(text, config, threadId)
    const { name: agentName, color = '', orgId = DEFAULT_ORG_ID } = config
    const place = { parentDeliveryId: id, threadId, orgId }
    deliveryThreads.appendReply({ agentId, agentName, color, content, sender: 'agent', ...place })
    broadcastToWindows('tarvio:agent-activity', {
      agentId,
      agentName,
      color: color || USUAL_COLOR,
      timestamp: now(),
      type: 'delivery',
      content: cutText(content, SHOWN_OF_DELIVERY),
    })
  }
}

/** Its run is still to come, as with an agent that pauses after failures. */
function waits({ queue }: LoadedAgent, text: string): boolean {
  return queue.listOpen().some((job) => job.task === text && isUserMessage(job))
}

function isUserMessage(job: RunJob): boolean {
  return job.source === 'agent_message' && isAskedByUser(job)
}

function describeFailure(reason: string): string {
  return `(reply failed: ${reason})`
}
