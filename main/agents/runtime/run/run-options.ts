/** What a run is told of its origin, and what it answers. */
import type { ExternalContext } from '../../../engine/index.ts'
import type { RunSource } from '../run-source.ts'
import type { TraceSpan } from '../tracing/trace-span.ts'
import type { ActivityIcon } from './activity-icons.ts'

export type RuntimeRunOptions = {
  /** `direct` when absent. */
  source?: RunSource
  /** `user`, `channel` or an agent, for example. */
  requestedBy?: string
  /** How many messages between agents have led to this run. */
  messageChainDepth?: number
  /** The delivery thread in which the run answers. */
  replyToDelivery?: { id: string; threadId: string }
  /** The channel in which the run answers. */
  channelContext?: RunChannelContext
  /** The active task that the run looks after. */
  taskCheckin?: { taskId: string; channelId: string; channelName: string; description: string }
  /** Of a run that was cut off and begins anew: when it was asked for. */
  firstAskedAt?: number
  runSpan?: TraceSpan
  /** Called once there is an answer. The run goes on: the agent still learns from it. */
  onAnswered?: (result: AgentRunResult) => void
  externalContext?: ExternalContext
} & UpstreamRun

export type RunChannelContext = {
  channelId: string
  messageId: string
  parentMessageId?: string | null
  channelName: string
  deliberationSessionId?: string
}

/** The run of another agent whose end has caused this one. */
export type UpstreamRun = {
  upstreamAgentId?: string
  upstreamAgentName?: string
  upstreamRunId?: string
  upstreamFinalReply?: string | null
  upstreamStatus?: 'completed' | 'failed'
  wakeChainDepth?: number
}

export type AgentRunResult = {
  /** The answer, or a sentence about why there is none. */
  output: string
  tokensUsed: number
  activityIcons?: ActivityIcon[]
  /** Why the run failed. It may be worth another attempt. */
  error?: string
  /** Why there is no answer, where the output explains it to the user who waits. Nothing tries such a run again. */
  unanswered?: string
  /** An emoji on the user's message is the answer. There may be no other. */
  hasReacted?: true
  /** The user has stopped it before there was an answer. */
  wasStopped?: true
  /** There was no run, and the output says why. */
  isReason?: true
}
