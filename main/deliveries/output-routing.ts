/** Decides what the last words of a run become: a post in the channel that woke the agent, a delivery, or nothing. */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DelegatedTask } from '../../window-bridge/agent-tasks.ts'
import type { DeliveryRecord } from '../../window-bridge/deliveries.ts'
import { DEFAULT_ORG_ID } from '../../window-bridge/organisation.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isText } from '../../window-bridge/shapes.ts'
import type { AgentConfig } from '../agents/agent-config.ts'
import type { AgentDeliveries } from '../agents/manager/organisation.ts'
import {
  describeRunSource,
  looksLikeHumanizedCliError,
  looksLikeNoUpdateRunOutput,
  pickBestAssistantText,
} from '../agents/manager/pipeline/run-outputs.ts'
import type { RunTaskOptions } from '../agents/manager/pipeline/run-task-options.ts'
import type { RunJob } from '../agents/manager/queue/run-job.ts'
import { reportRules } from '../agents/report-rules.ts'
import type { ActivityIcon } from '../agents/runtime/run/activity-icons.ts'
import type { AgentRunResult, RunChannelContext } from '../agents/runtime/run/run-options.ts'
import type { RunSource } from '../agents/runtime/run-source.ts'
import { parseStanceLine } from '../agents/runtime/stance-line.ts'
import { TaskLedger } from '../agents/runtime/tasks/task-ledger.ts'
import type {
  AgentActiveTaskStore,
  AgentChannelPosting,
  ChannelDeliberationEngine,
  ChannelStore,
} from '../channels/index.ts'
import type { DeliveryStore } from './delivery-store.ts'
import { AUTOMATED, sanitizeDeliveryContent, splitDeliveryTitle } from './delivery-texts.ts'
import type { ReviewRouting, TellActivity } from './review-routing.ts'
import { unfinishedTitle } from './subscriptions/notification-texts.ts'
import type { SubscriptionService } from './subscriptions/subscription-service.ts'

/**
 * Reaches back at most this far when #hasPostedInRun looks for an agent's own post. A run that
 * began later than that narrows it further, and a resumed run ignores it.
 */
const RECENT_POST_MS = 60_000
/** Many agents may post at the same time. */
const MAX_RECENT_POSTS = 50
/**
 * Cuts what the activity list and unstored deliveries show. A stored delivery keeps its whole
 * content.
 */
const MAX_SHOWN_LENGTH = 2_000
/**
 * Matters for the open-ended "reflection recorded ..." test in isTrivialAckOutput: a long report
 * that happens to begin with these words still counts as a report.
 */
const MAX_TRIVIAL_LENGTH = 120
/**
 * Compared with the whole trimmed output, so a banner followed by a real answer still goes
 * through.
 */
const CLI_BANNER = 'YOLO mode is enabled. All tool calls will be automatically approved.'
const NOT_PUBLISHABLE = 'It finished, but its final output was not a publishable update.'
/** Whoever has written to the agent is told there. */
const ANSWERED_ELSEWHERE: RunSource[] = ['agent_message', 'peer_message', 'channel_mention', 'channel_deliberation']
/**
 * Entries must be in lower case and without a closing dot or exclamation mark, since isNoOp brings
 * the text into that form before the lookup. An entry such as "Done." would match nothing.
 */
const NO_OP_OUTPUTS = new Set([
  'no output',
  'acknowledged',
  'no response requested',
  'no response needed',
  'no update',
  'nothing to report',
  'nothing to add',
  'no action needed',
  'no new information',
  'no new info',
  'noop',
  'no-op',
  '(no response)',
])
/**
 * Anchored at both ends: "Done." matches, "Done. The report is attached." does not. A match does
 * not drop the run as a no-op would; it starts the search for a better text.
 */
const TRIVIAL =
  /^(reflection recorded\.?|acknowledged\.?|done\.{0,2}|no issues\.?|no changes\.?|nothing to report\.?|ok,?\s*done\.?)$/i

type Dependencies = {
  deliveryStore: DeliveryStore
  reviewRouting: ReviewRouting
  /** null until there are any. */
  subscriptions: () => Pick<SubscriptionService, 'hasActiveSubscription' | 'dispatch'> | null
  /**
   * Fetched anew at each use, so nothing of the channels is held here. A throw from it inside the
   * two channel methods is caught there.
   */
  channels: () => {
    channelStore: Pick<ChannelStore, 'listMessages'>
    agentActiveTaskStore: Pick<AgentActiveTaskStore, 'listActiveTasksForAgent'>
    agentChannelPosting: Pick<AgentChannelPosting, 'postFromAgent'>
    channelDeliberationEngine: Pick<ChannelDeliberationEngine, 'recordPositionFromAgent' | 'wasStopped'>
  }
  /**
   * When it knows no such agent, publishing, late answers and unfinished runs end silently.
   */
  getAgentConfig: (agentId: string) => AgentConfig | undefined
  /** Of the run in progress. */
  getRunStart: (agentId: string) => number
  locateAgentsFolder: () => string
  tellActivity: TellActivity
  now: () => number
  log: (message: string) => void
}

type Publishing = Pick<RunTaskOptions, 'replyToDelivery'> & {
  /** What the agent was asked for. */
  task?: string
  activityIcons?: ActivityIcon[] | undefined
  routeForReview?: boolean
}

export class OutputRouting implements AgentDeliveries {
  readonly #dependencies: Dependencies
  /** When an agent has last handed something in by itself. */
  readonly #publishedAt = new Map<string, number>()
  /** Why agents could last not finish. By their schedules, they would say the same all day. */
  readonly #toldFailures = new Map<string, string>()
  /**
   * Divides runs of this process from those begun before it: #publishedAt knows nothing of the
   * latter.
   */
  readonly #openedAt: number

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#openedAt = dependencies.now()
  }

  countByAgent(agentId: string): number {
    return this.#dependencies.deliveryStore.countByAgent(agentId)
  }

  /** For its memory: what a reviewer has sent back may be wrong, and notices only repeat the rest. */
  listRecentContents(agentId: string, limit: number): string[] {
    // Filters before it cuts, so that rejected work and notices do not use up the limit.
    return this.#dependencies.deliveryStore
      .list({ agentId })
      .filter(({ reviewState, isNotice }) => reviewState !== 'rejected' && !isNotice)
      .slice(0, limit)
      .map(({ content }) => content)
  }

  /** In a run in which the agent has delivered its work itself, its last words are neither a second delivery nor other news. */
  notePublishedByAgent(agentId: string): void {
    this.#publishedAt.set(agentId, this.#dependencies.now())
  }

  /**
   * Asks the map first and turns to the store just for a resumed run, whose earlier entries in the
   * map were lost with the old process. With a run start of 1000, a note at 1500 counts, while one
   * at 900 belongs to an earlier run.
   */
  #hasPublishedInRun(agentId: string): boolean {
    const { deliveryStore, getRunStart } = this.#dependencies
    const runStart = getRunStart(agentId)
    if ((this.#publishedAt.get(agentId) ?? -1) >= runStart) return true
    if (!this.#isResumed(runStart)) return false
    return deliveryStore
      .list({ agentId })
      .some(({ sender, timestamp, isNotice }) => sender === 'agent' && !isNotice && timestamp >= runStart)
  }

  /** The app has ended in the middle of the run: what the agent has done before, only the stores know. */
  #isResumed(runStart: number): boolean {
    // Zero does not pass for a resumed run. With the app opened at 5000, a start of 3000 is
    // resumed; 0 and 5000 are not.
    return runStart > 0 && runStart < this.#openedAt
  }

  ensureReviewRequestMadeDecision(agentId: string, job: RunJob, result: AgentRunResult | null): Promise<void> {
    return this.#dependencies.reviewRouting.ensureReviewRequestMadeDecision(agentId, job, result)
  }

  handOverReviews(agentId: string): Promise<void> {
    return this.#dependencies.reviewRouting.handOverReviews(agentId)
  }

  /**
   * Goes from the narrowest case to the widest: channel answers, messages answered elsewhere, work
   * already handed in, empty talk, deliveries, and at last a plain word to subscribers. The order
   * matters, as the first case that fits ends the method.
   */
  async routeCompletedAgentOutput(
    config: AgentConfig,
    task: string,
    output: string,
    options: RunTaskOptions,
    activityIcons?: ActivityIcon[],
  ): Promise<void> {
    const { source = 'direct', channelContext, publishDelivery, replyToDelivery, taskCheckin } = options
    const text = output.trim()
    // Stands before the early returns: once a run has completed, the same failure is news again
    // and tellUnfinishedRun may report it.
    this.#toldFailures.delete(config.id)
    // Without a channel context there is nowhere to post, and the output is then treated like that
    // of other sources.
    if (channelContext && (source === 'channel_mention' || source === 'channel_deliberation')) {
      this.#postInChannel(config, text, source, channelContext)
      return
    }
    if (source === 'agent_message' || source === 'peer_message') return
    // Comes before the check for empty talk. Otherwise a scheduled run that delivered its report
    // itself and closed with "Acknowledged." would be announced as having no update.
    if (this.#hasPublishedInRun(config.id)) return
    const isAutomated = AUTOMATED.includes(source)
    // Somebody who started the run directly is not sent a notice about an empty answer; just the
    // automated sources lead to one.
    if (!text || text === CLI_BANNER || isNoOp(text) || looksLikeNoUpdateRunOutput(text)) {
      if (isAutomated) this.#tellNoUpdate(config, source, noUpdateDetail(text))
      return
    }

    // "Done." may close a run that said something useful earlier, so a trivial ending is handed
    // over together with the test that recognises such endings.
    const chosen = isTrivialAckOutput(text)
      ? pickBestAssistantText(join(this.#dependencies.locateAgentsFolder(), config.id), text, isTrivialAckOutput)
      : text
    if (publishDelivery || isAutomated) {
      // Tries the same cleaning, with the same rules, that publishDelivery applies. That method
      // returns silently when nothing is left, so the notice has to be decided here.
      if (sanitizeDeliveryContent(chosen, reportRules(config, task)) === null)
        this.#tellNoUpdate(config, source, NOT_PUBLISHABLE)
      else this.publishDelivery(config.id, chosen, { task, activityIcons, routeForReview: true, replyToDelivery })
      return
    }
    // "I am still at it" is no news for who waits for the end of the work.
    if (taskCheckin && this.#isAtWorkOn(taskCheckin.taskId, config.id)) return
    this.#tellSubscribers(config, chosen, task)
  }

  #isAtWorkOn(taskId: string, agentId: string): boolean {
    const { agentActiveTaskStore } = this.#dependencies.channels()
    return agentActiveTaskStore.listActiveTasksForAgent(agentId).some(({ id }) => id === taskId)
  }

  /**
   * An answer that arrives after its asker stopped waiting. It is dropped when the agent has
   * handed something in by itself at or after askedAt.
   */
  tellLateAnswer(agentId: string, task: string, answer: string, askedAt: number): void {
    const config = this.#dependencies.getAgentConfig(agentId)
    if (config && (this.#publishedAt.get(agentId) ?? -1) < askedAt) this.#tellSubscribers(config, answer, task)
  }

  #tellSubscribers(config: AgentConfig, text: string, task: string) {
    // Checked first, so that no delivery is built when nobody listens.
    if (!this.#dependencies.subscriptions()?.hasActiveSubscription(config.id)) return
    const transient = this.#buildTransientDelivery(config, text, task)
    if (transient) void this.dispatchDeliverySubscriptions(transient, 'subscription-dispatch:transient')
  }

  tellUnfinishedRun(agentId: string, source: RunSource, reason: string): void {
    const config = this.#dependencies.getAgentConfig(agentId)
    if (!config || ANSWERED_ELSEWHERE.includes(source)) return
    if (!this.#dependencies.subscriptions()?.hasActiveSubscription(agentId)) return
    // Holds back a repeated reason for automated runs alone; whoever started a run is told each
    // time. Since one reason is kept per agent, the failures A, A, B, A are told as A, B, A.
    if (AUTOMATED.includes(source) && this.#toldFailures.get(agentId) === reason) return
    // Noted after the check for subscribers: a reason that reached nobody must not silence the
    // next one.
    this.#toldFailures.set(agentId, reason)
    const transient = this.#buildTransientDelivery(config, `${unfinishedTitle(config.name)}\n${reason}`)
    if (transient) void this.dispatchDeliverySubscriptions(transient, 'subscription-dispatch:unfinished')
  }

  /**
   * Stores the text, lets it pass review if asked to, and then tells the pages and the
   * subscribers. Unknown agents and texts that cleaning leaves empty are dropped without an error.
   * It does not touch #publishedAt, which notePublishedByAgent sets.
   */
  publishDelivery(
    agentId: string,
    text: string,
    { task, activityIcons, routeForReview = false, replyToDelivery: replyTo }: Publishing = {},
  ): void {
    const { deliveryStore, reviewRouting, getAgentConfig, tellActivity } = this.#dependencies
    const config = getAgentConfig(agentId)
    const content = sanitizeDeliveryContent(text, reportRules(config, task))
    if (!config || !content) return
    const { name: agentName, color, orgId = DEFAULT_ORG_ID } = config
    // Stored before the review, because the review chain finds the delivery by its id. An answer
    // to another delivery takes over that one's thread.
    const record = deliveryStore.append({
      agentId,
      agentName,
      color,
      content,
      orgId,
      ...(activityIcons && { activityIcons: activityIcons as DeliveryRecord['activityIcons'] & object }),
      ...(replyTo && { parentDeliveryId: replyTo.id, threadId: replyTo.threadId }),
    })
    const { isWaiting, record: published } = routeForReview
      ? reviewRouting.routeDeliveryThroughReview(record)
      : { isWaiting: false, record }
    // Nobody is told while a reviewer still has to decide. For decisions outside a run,
    // reviewDeliveryAndDispatch tells the subscribers at the end.
    if (isWaiting) return
    tellActivity(agentId, 'delivery', published.content.slice(0, MAX_SHOWN_LENGTH), activityIcons)
    void this.dispatchDeliverySubscriptions(published, 'subscription-dispatch')
  }

  /**
   * Publishes just when the task is accepted and the flag is exactly true. agentId names the agent
   * whose ledger holds the task; the delivery appears under deliveryAgentId or, failing that, the
   * assignee. It skips the review, since routeForReview keeps its default.
   */
  async publishAcceptedTaskDelivery(agentId: string, taskId: string): Promise<void> {
    const { locateAgentsFolder, now } = this.#dependencies
    const task = new TaskLedger({ agentDir: join(locateAgentsFolder(), agentId), now }).get(taskId)
    if (task?.status !== 'accepted' || task.metadata?.autoPublishDeliveryOnAccept !== true) return
    const { deliveryAgentId } = task.metadata
    const authorId = isText(deliveryAgentId) ? deliveryAgentId : task.assigneeAgentId
    this.publishDelivery(authorId, describeResult(task), { task: task.task })
  }

  /** A moment later, so that whoever publishes does not wait for models and phones. */
  async dispatchDeliverySubscriptions(delivery: Pick<DeliveryRecord, 'id'>, tag: string): Promise<void> {
    const { subscriptions, deliveryStore, log } = this.#dependencies
    const service = subscriptions()
    if (!service) return
    // Transient deliveries are in no store and would be lost in a lookup, so a record that already
    // has a title is used as it is.
    const record = 'title' in delivery ? (delivery as DeliveryRecord) : deliveryStore.getById(delivery.id)
    await nextTurn()
    // Callers do not wait for this promise, so a failed dispatch has to end in the log here
    // instead of as an unhandled rejection.
    if (record) await service.dispatch(record).catch((error) => log(`[${tag}] ${errorMessage(error)}`))
  }

  /**
   * A fallback for an agent that has not posted its answer itself. Failures are logged and not
   * thrown, so the end of the run is not disturbed.
   */
  #postInChannel(config: AgentConfig, text: string, source: RunSource, context: RunChannelContext) {
    const { channels, log } = this.#dependencies
    const { channelId, channelName, parentMessageId, deliberationSessionId: sessionId } = context
    const tag = source === 'channel_deliberation' ? 'channel-deliberation' : 'channel-mention'
    const { id: agentId, name } = config
    // Exact comparison, narrower than isNoOp.
    if (!text || text === 'No output' || text === 'Acknowledged.') return
    if (looksLikeHumanizedCliError(text)) {
      log(`[${tag}] suppressing CLI-error auto-post for ${name}: ${text.slice(0, 100)}`)
      return
    }
    if (this.#hasPostedInRun(agentId, context)) {
      log(`[${tag}] skipping auto-post — ${name} already posted to ${channelName}`)
      return
    }
    try {
      const { agentChannelPosting, channelDeliberationEngine } = channels()
      if (sessionId && channelDeliberationEngine.wasStopped(sessionId)) return
      // A mention is posted word for word, even if it has a stance line; only a deliberation with
      // a session has positions to record.
      const stance = source === 'channel_deliberation' && sessionId ? parseStanceLine(text) : null
      const body = (stance?.body ?? text).trim()
      const record = (messageId?: string) => {
        if (!stance?.position || !sessionId) return
        const { position, blockingIssue } = stance
        channelDeliberationEngine.recordPositionFromAgent({ sessionId, agentId, position, blockingIssue, messageId })
      }
      // A stance without further words is recorded with no message id, as there is nothing to
      // post.
      if (!body && stance?.position) {
        record()
        return
      }
      const post = agentChannelPosting.postFromAgent(agentId, channelId, body, parentMessageId ?? null)
      // The position is recorded after the post has succeeded, so that it can refer to the
      // message. A suppressed post is an expected outcome and not logged.
      if (post.ok) record(post.message.id)
      else if (post.reason !== 'suppressed') log(`[${tag}] auto-post fallback failed for ${name}: ${post.reason}`)
    } catch (error) {
      log(`[${tag}] auto-post fallback threw: ${errorMessage(error)}`)
    }
  }

  /**
   * By itself, in this run: what it said before answered something else. That it takes on the work is not yet the answer
   * either.
   */
  #hasPostedInRun(agentId: string, { channelId, messageId }: RunChannelContext): boolean {
    const { channels, getRunStart, now } = this.#dependencies
    const runStart = getRunStart(agentId)
    // For a run begun at 10:00:00 and checked at 10:05:00, posts count from 10:04:00; if the run
    // was resumed, from 10:00:00.
    const since = this.#isResumed(runStart) ? runStart : Math.max(runStart, now() - RECENT_POST_MS)
    try {
      const { channelStore, agentActiveTaskStore } = channels()
      // Completed tasks are included: a task may have been taken on and finished within the same
      // run, and its claim message is still not the answer.
      const tasks = agentActiveTaskStore.listActiveTasksForAgent(agentId, {
        channelId,
        includeCompleted: true,
        limit: 10,
      })
      const claims = new Set(tasks.map(({ claimMessage }) => claimMessage))
      const recent = channelStore.listMessages(channelId, { limit: MAX_RECENT_POSTS, newestFirst: true })
      // The list is newest first, so what stands before the question came after it. With m5, m4,
      // question, m2, the index is 2 and m5 and m4 remain.
      const question = recent.findIndex(({ id }) => id === messageId)
      // The time alone does not tell: the clock may have been set back.
      const later = question === -1 ? recent : recent.slice(0, question)
      return later.some(({ authorKind, authorId, createdAt, body }) => {
        return authorKind === 'agent' && authorId === agentId && createdAt >= since && !claims.has(body)
      })
    } catch {
      // If the channel cannot be read, the answer is posted at the risk of saying it twice.
      return false
    }
  }

  #tellNoUpdate(config: AgentConfig, source: RunSource, detail: string) {
    if (!this.#dependencies.subscriptions()) return
    const text = `${config.name} finished a ${describeRunSource(source)} run.\n${detail}`
    const transient = this.#buildTransientDelivery(config, text)
    if (transient) void this.dispatchDeliverySubscriptions(transient, 'subscription-dispatch:no-update')
  }

  /** It is told, but never stored. */
  #buildTransientDelivery(config: AgentConfig, text: string, task?: string): DeliveryRecord | null {
    // Cut after the cleaning, so the limit applies to the text that is really shown.
    const content = sanitizeDeliveryContent(text, reportRules(config, task))?.slice(0, MAX_SHOWN_LENGTH)
    const { id: agentId, name, color } = config
    if (!content) return null
    // Serves as the thread id too: the delivery opens a thread of its own.
    const id = crypto.randomUUID()
    return {
      id,
      agentId,
      agentName: name,
      color: color || '#888',
      ...splitDeliveryTitle(content),
      content,
      timestamp: this.#dependencies.now(),
      archived: false,
      starred: false,
      read: false,
      agentRead: false,
      userDismissed: false,
      threadId: id,
      sender: 'agent',
    }
  }
}

/**
 * The whole text must match: "No update!!" becomes "no update" and counts, "No update. Sales
 * rose." does not.
 */
function isNoOp(text: string): boolean {
  return NO_OP_OUTPUTS.has(
    text
      .toLowerCase()
      .replace(/(?<![.!])[.!]+$/, '') // without the look back, a long row of dots would take seconds
      .trim(),
  )
}

function isTrivialAckOutput(output: string): boolean {
  const text = output.trim()
  return text.length <= MAX_TRIVIAL_LENGTH && (TRIVIAL.test(text) || /^reflection recorded /i.test(text))
}

/**
 * "Waiting for user input" gives the first sentence, "waiting on the supplier" the second.
 */
function noUpdateDetail(text: string): string {
  return /\bwaiting (on|for) (the user|user input)\b/.test(text.toLowerCase())
    ? 'It did not have a new update and appears to be waiting on your input.'
    : 'It did not have a new update to report.'
}

/**
 * Avoids saying the same thing twice. "Fixed" and "Fixed the build" give the result alone, "Done"
 * and "See the list" give both on two lines, and with neither the wording of the task stands in.
 */
function describeResult({ task, latestSummary, latestResult }: DelegatedTask): string {
  const [summary, result] = [latestSummary?.trim(), latestResult?.trim()]
  if (summary && result) return result.startsWith(summary) ? result : `${summary}\n${result}`
  return result || summary || task
}
