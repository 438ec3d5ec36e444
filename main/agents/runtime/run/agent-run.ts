/**
 * One run of an agent: where it comes from, and what is noted of it while it goes on. Each has a record of its own, so that
 * one that is still ending can't be taken for the next.
 */
import { cutText } from '../../../cut-text.ts'
import type { ExternalContext } from '../../../engine/index.ts'
import { ActsOfAnswer } from '../../../model-text/repeated-acts.ts'
import { classifyEventVisibility, isUserChatEvent, type RunSource, type RunVisibility } from '../run-source.ts'
import { NOOP_SPAN, type TraceSpan } from '../tracing/trace-span.ts'
import { type ActivityIcon, iconsForTool, mergeActivityIcons } from './activity-icons.ts'
import type { AgentRunResult, RunChannelContext, RuntimeRunOptions, UpstreamRun } from './run-options.ts'

const SHOWN_OF_PROMPT = 120
/** With these alone, an agent has only talked. */
const TALKING_TOOLS = [
  'post_to_channel',
  'reply_in_channel_thread',
  'react_to_channel_message',
  'get_channel_messages',
  'list_channel_members',
]

export type RunContext = { source: RunSource; requestedBy?: string; displayMode: RunVisibility } & UpstreamRun

/** Why a run was ended from outside. */
export type RunEnd = { isFailure: false } | { isFailure: true; error: string }

type NewRun = {
  /** Names its transcript. null for a turn that has none of its own. */
  id: string | null
  task: string
  options: RuntimeRunOptions
  startedAt: number
}

export class AgentRun {
  readonly id: string | null
  /** As it was received. */
  readonly task: string
  /** By which its memories are found and written. */
  subject: string
  readonly context: RunContext
  /** The user waits for the answer in the agent's chat. */
  readonly isUserChatReply: boolean
  readonly startedAt: number
  readonly chainDepth: number
  readonly replyToDelivery: RuntimeRunOptions['replyToDelivery'] | null
  readonly channelContext: RunChannelContext | null
  readonly taskCheckin: RuntimeRunOptions['taskCheckin'] | null
  readonly externalContext: ExternalContext | null
  readonly firstAskedAt: number | undefined
  readonly span: TraceSpan
  readonly tellAnswer: (result: AgentRunResult) => void

  // ---- counted by the tools that may be used only so often in a run
  peerMessageCount = 0
  skillManageCalls = 0

  /** What the model's latest answer has had done. */
  acts = new ActsOfAnswer()
  tokensUsed = 0
  /** The messages of its inbox that stand in the prompt. They count as read once the model has answered. */
  shownInboxIds: string[] = []
  /** Whether the model has answered, and what it was shown of the inbox is marked as read. */
  hasReadInbox = false
  /** Outside of the agent's folder, and allowed by the user. */
  readonly placesBehindLinks = { file_read: [] as string[], file_write: [] as string[] }
  /** To a deliberation. With both, its round is over, and the model need not be called once more to say so. */
  readonly contributions = new Set<'post' | 'position'>()
  /** An emoji is the whole answer. */
  hasReacted = false
  /** What the agent has said on the way to its answer in a chat. */
  readonly chatTurnTexts: string[] = []
  #hasWorked = false
  readonly #icons = new Map<string, ActivityIcon[]>()
  readonly #ending = new AbortController()
  #end: RunEnd | null = null

  constructor({ id, task, options, startedAt }: NewRun) {
    const { source = 'direct', requestedBy } = options
    this.id = id
    this.task = task
    this.subject = task
    this.startedAt = startedAt
    this.context = {
      source,
      ...(requestedBy !== undefined && { requestedBy }),
      displayMode: classifyEventVisibility(source, requestedBy),
      ...(source === 'agent_completion' && upstreamOf(options)),
    }
    this.replyToDelivery = options.replyToDelivery ?? null
    this.isUserChatReply = !this.replyToDelivery && isUserChatEvent(source, requestedBy)
    this.chainDepth = options.messageChainDepth ?? 0
    this.channelContext = options.channelContext ?? null
    this.taskCheckin = options.taskCheckin ?? null
    this.externalContext = options.externalContext ?? null
    this.firstAskedAt = options.firstAskedAt
    this.span = options.runSpan ?? NOOP_SPAN
    this.tellAnswer = options.onAnswered ?? (() => {})
  }

  get isReview(): boolean {
    return this.context.source === 'review_request'
  }

  /** Agents have many such runs each day, of which each would cost two more calls of the model, for nothing to learn. */
  get isRoutine(): boolean {
    const { source } = this.context
    const isTalk = source === 'channel_mention' && !this.#hasWorked
    return isTalk || this.isReview || source === 'channel_deliberation'
  }

  /** How the user's message begins. */
  get promptSnippet(): string {
    return cutText(this.task, SHOWN_OF_PROMPT)
  }

  // ---- its end

  /** Looked at before every model call, and handed to the tools. */
  get signal(): AbortSignal {
    return this.#ending.signal
  }

  /** null while it was not ended from outside. */
  get end(): RunEnd | null {
    return this.#end
  }

  endNow(end: RunEnd): void {
    this.#end ??= end
    this.#ending.abort(new Error('The run was ended'))
  }

  // ---- what it touches

  recordToolActivity(toolName: string, toolCallId: string, params: unknown): ActivityIcon[] {
    this.#hasWorked ||= !TALKING_TOOLS.includes(toolName)
    const icons = iconsForTool(toolName, params)
    this.#icons.set(toolCallId, icons)
    return icons
  }

  /** Empty for a call that did not reach its tool. */
  getToolCallIcons(toolCallId: string): ActivityIcon[] {
    return this.#icons.get(toolCallId) ?? []
  }

  getRunActivityIcons(): ActivityIcon[] {
    return mergeActivityIcons(...this.#icons.values())
  }
}

function upstreamOf(options: UpstreamRun): UpstreamRun {
  const { upstreamAgentId, upstreamAgentName, upstreamRunId, upstreamFinalReply, upstreamStatus, wakeChainDepth } =
    options
  return { upstreamAgentId, upstreamAgentName, upstreamRunId, upstreamFinalReply, upstreamStatus, wakeChainDepth }
}
