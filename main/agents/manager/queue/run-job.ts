/** One requested run of one agent, as `run-queue.json` keeps it. */
import { isNumber, isRecord, isText } from '../../../../window-bridge/shapes.ts'
import { type ExternalContext, isExternalContext } from '../../../engine/index.ts'
import type { AgentRunResult, UpstreamRun } from '../../runtime/run/run-options.ts'
import type { RunSource } from '../../runtime/run-source.ts'

const JOB_STATUSES = ['queued', 'running', 'completed', 'failed', 'blocked'] as const

export type RunJobStatus = (typeof JOB_STATUSES)[number]

export type RunJob = UpstreamRun & {
  id: string
  task: string
  source: RunSource
  /** Higher ones run first: 10 corrects a review, 5 sums up a deliberation, 2 is a round of one, 1 a message of the user. */
  priority: number
  status: RunJobStatus
  /** Stays the same when the run is tried again. */
  enqueuedAt: number
  startedAt?: number
  finishedAt?: number
  dedupeKey?: string
  metadata?: Record<string, unknown>
  requestedBy?: string
  messageChainDepth?: number
  requestedByAgentId?: string
  attemptCount: number
  result?: Pick<AgentRunResult, 'output' | 'tokensUsed' | 'activityIcons' | 'hasReacted'>
  error?: string
  externalContext?: ExternalContext
}

/** What a caller may say of a run that it asks for. */
export type RunJobOptions = Partial<
  Pick<
    RunJob,
    | 'source'
    | 'priority'
    | 'dedupeKey'
    | 'metadata'
    | 'requestedBy'
    | 'messageChainDepth'
    | 'requestedByAgentId'
    | 'externalContext'
  >
> &
  UpstreamRun

/** It waits or runs. */
export const isOpen = ({ status }: RunJob) => status === 'queued' || status === 'running'

/** The file may be older than this app, or edited: each field that is not understood gets its default. */
export function readRunJobs(value: unknown, now: number): RunJob[] {
  if (!isRecord(value) || !Array.isArray(value.jobs)) return []
  // Those without an id get theirs by the time.
  const jobs = value.jobs.filter(isRecord).map((job, index) => readRunJob(job, now + index))
  // Of two with the same id one would never end, and its agent would do it again and again.
  return [...new Map(jobs.map((job) => [job.id, job])).values()]
}

function readRunJob(job: Record<string, unknown>, now: number): RunJob {
  const text = (name: string) => (isText(job[name]) ? { [name]: job[name] } : {})
  const number = (name: string) => (isNumber(job[name]) ? { [name]: job[name] } : {})
  const { id, task, source, priority, enqueuedAt, attemptCount, metadata, result, upstreamFinalReply } = job
  return {
    id: isText(id) ? id : `run-${now.toString(36)}`,
    task: isText(task) ? task : '',
    source: isText(source) ? (source as RunSource) : 'direct',
    priority: isNumber(priority) ? priority : 0,
    status: JOB_STATUSES.find((status) => status === job.status) ?? 'queued',
    enqueuedAt: isNumber(enqueuedAt) ? enqueuedAt : now,
    attemptCount: isNumber(attemptCount) ? attemptCount : 0,
    ...number('startedAt'),
    ...number('finishedAt'),
    ...number('messageChainDepth'),
    ...number('wakeChainDepth'),
    ...text('dedupeKey'),
    ...text('requestedBy'),
    ...text('requestedByAgentId'),
    ...text('error'),
    ...text('upstreamAgentId'),
    ...text('upstreamAgentName'),
    ...text('upstreamRunId'),
    ...(isRecord(metadata) && { metadata }),
    ...(isRecord(result) && {
      result: {
        output: isText(result.output) ? result.output : '',
        tokensUsed: isNumber(result.tokensUsed) ? result.tokensUsed : 0,
        ...(result.hasReacted === true && { hasReacted: true }),
      },
    }),
    ...((isText(upstreamFinalReply) || upstreamFinalReply === null) && { upstreamFinalReply }),
    ...((job.upstreamStatus === 'completed' || job.upstreamStatus === 'failed') && {
      upstreamStatus: job.upstreamStatus,
    }),
    ...(isExternalContext(job.externalContext) && { externalContext: job.externalContext }),
  }
}
