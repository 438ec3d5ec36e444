/** The runs that were asked of an agent, with their outcome. Work that was waiting survives a restart of the app. */
import { randomInt } from 'node:crypto'
import { isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { AgentRunResult } from '../../runtime/run/run-options.ts'
import { QueueFile } from './queue-file.ts'
import { isOpen, type RunJob, type RunJobOptions, readRunJobs } from './run-job.ts'

const MAX_FINISHED_JOBS = 50
const INTERRUPTED = 'Recovered interrupted run after restart.'
/** Around the jobs in the file. */
const START = Buffer.from('{"jobs": [\n')
const BETWEEN = Buffer.from(',\n')
const END = Buffer.from('\n]}\n')

type Dependencies = { agentDir: string | null; now: () => number; log: (message: string) => void }

export class RunQueue {
  readonly #now: () => number
  readonly #file: QueueFile
  #jobs: RunJob[]
  /** Of each job in the file. Hundreds of long ones may wait, of which only one changes at a time. */
  readonly #texts = new WeakMap<RunJob, Uint8Array>()

  constructor({ agentDir, now, log }: Dependencies) {
    this.#now = now
    this.#file = new QueueFile({ agentDir, name: 'run-queue.json', log })
    this.#jobs = readRunJobs(this.#file.read(), now())
    this.#recoverInterruptedRuns()
  }

  /**
   * A job with the same key that still waits or runs stands for the new one. So does one that waits for the same schedule or
   * active task: an agent that is slower than its schedule would otherwise have more to do each day.
   */
  enqueue(task: string, options: RunJobOptions = {}): { job: RunJob; enqueued: boolean; duplicate: boolean } {
    const dedupeKey = options.dedupeKey?.trim()
    const occasion = occasionOf({ ...options, dedupeKey })
    const twin =
      (dedupeKey && this.#jobs.find((job) => job.dedupeKey === dedupeKey && isOpen(job))) ||
      (occasion && this.#jobs.find((job) => job.status === 'queued' && occasionOf(job) === occasion))
    if (twin) return { job: structuredClone(twin), enqueued: false, duplicate: true }

    const { source = 'direct', priority = 0, metadata, ...others } = options
    const enqueuedAt = this.#now()
    const job: RunJob = {
      id: `run-${enqueuedAt.toString(36)}-${randomInt(36 ** 6).toString(36)}`,
      task,
      source,
      priority,
      status: 'queued',
      enqueuedAt,
      attemptCount: 0,
      ...withoutGaps({
        dedupeKey: dedupeKey || undefined,
        metadata: metadata && Object.keys(metadata).length > 0 ? metadata : undefined,
        requestedBy: others.requestedBy,
        messageChainDepth: others.messageChainDepth,
        requestedByAgentId: others.requestedByAgentId,
        upstreamAgentId: others.upstreamAgentId,
        upstreamAgentName: others.upstreamAgentName,
        upstreamRunId: others.upstreamRunId,
        upstreamFinalReply: others.upstreamFinalReply,
        upstreamStatus: others.upstreamStatus,
        wakeChainDepth: others.wakeChainDepth,
        externalContext: others.externalContext,
      }),
    }
    this.#jobs.push(structuredClone(job))
    this.#save()
    return { job, enqueued: true, duplicate: false }
  }

  /** One that `canWait` comes after all others. */
  peekNext(canWait: (job: RunJob) => boolean = () => false): RunJob | undefined {
    const [next] = this.#jobs
      .filter(({ status }) => status === 'queued')
      .sort(
        (one, other) =>
          Number(canWait(one)) - Number(canWait(other)) ||
          other.priority - one.priority ||
          one.enqueuedAt - other.enqueuedAt,
      )
    return structuredClone(next)
  }

  get(id: string): RunJob | undefined {
    return structuredClone(this.#jobs.find((job) => job.id === id))
  }

  getActiveRun(): RunJob | undefined {
    return structuredClone(this.#jobs.find(({ status }) => status === 'running'))
  }

  /** Those that wait and the one that runs. */
  listOpen(): RunJob[] {
    return structuredClone(this.#jobs.filter(isOpen))
  }

  hasRunToCome(taskId: string): boolean {
    return this.#jobs.some(({ status, metadata }) => status === 'queued' && metadata?.taskId === taskId)
  }

  getQueuedCount(): number {
    return this.#jobs.filter(({ status }) => status === 'queued').length
  }

  /** One that was cut off after its answer goes on where it was. */
  markRunning(id: string, at = this.#now()): RunJob | undefined {
    return this.#change(id, (job) => {
      job.attemptCount++
      Object.assign(job, { status: 'running', startedAt: job.startedAt ?? at, error: undefined })
    })
  }

  /** Of the run in progress. Should the app end before that has come to its end, the same work is not done again. */
  noteAnswer(result: AgentRunResult): void {
    const job = this.#jobs.find(({ status }) => status === 'running')
    if (job) this.#finish(job.id, { result: storedResult(result) })
  }

  markCompleted(id: string, result: AgentRunResult, at = this.#now()): RunJob | undefined {
    return this.#finish(id, { status: 'completed', finishedAt: at, result: storedResult(result), error: undefined })
  }

  markFailed(id: string, error: string, at = this.#now()): RunJob | undefined {
    return this.#finish(id, { status: 'failed', finishedAt: at, error })
  }

  markBlocked(id: string, error: string, result: AgentRunResult, at = this.#now()): RunJob | undefined {
    return this.#finish(id, { status: 'blocked', finishedAt: at, error, result: storedResult(result) })
  }

  /** It keeps its place before later work of the same priority. */
  requeue(id: string, error: string): RunJob | undefined {
    return this.#finish(id, {
      status: 'queued',
      startedAt: undefined,
      finishedAt: undefined,
      result: undefined,
      error,
    })
  }

  /** Answers the jobs that it has blocked: all that wait, but for those that `mayWait` longer. */
  markQueuedBlocked(reason: string, mayWait: (job: RunJob) => boolean = () => false): RunJob[] {
    const blocked = this.#jobs.filter((job) => job.status === 'queued' && !mayWait(job))
    if (blocked.length === 0) return []
    const finishedAt = this.#now()
    for (const job of blocked) {
      const result = { output: reason, tokensUsed: 0 }
      Object.assign(job, { status: 'blocked', finishedAt, error: reason, result })
      this.#texts.delete(job)
    }
    this.#save()
    return structuredClone(blocked)
  }

  #recoverInterruptedRuns() {
    const interrupted = this.#jobs.filter(({ status }) => status === 'running')
    for (const job of interrupted) {
      const startedAt = job.result && job.startedAt
      Object.assign(job, { status: 'queued', startedAt, finishedAt: undefined, error: INTERRUPTED })
    }
    if (interrupted.length > 0) this.#save()
  }

  #finish(id: string, changes: Partial<RunJob>): RunJob | undefined {
    return this.#change(id, (job) => Object.assign(job, changes))
  }

  #change(id: string, change: (job: RunJob) => void): RunJob | undefined {
    const job = this.#jobs.find((candidate) => candidate.id === id)
    if (!job) return undefined
    change(job)
    this.#texts.delete(job)
    this.#save()
    return structuredClone(job)
  }

  #save() {
    const finished = this.#jobs
      .filter((job) => !isOpen(job))
      .sort((one, other) => (other.finishedAt ?? 0) - (one.finishedAt ?? 0))
      .slice(0, MAX_FINISHED_JOBS)
    const kept = new Set(finished)
    this.#jobs = this.#jobs
      .filter((job) => isOpen(job) || kept.has(job))
      .sort((one, other) => one.enqueuedAt - other.enqueuedAt)
    this.#file.write(() => {
      const texts = this.#jobs.flatMap((job, index) => [...(index > 0 ? [BETWEEN] : []), this.#textOf(job)])
      return [START, ...texts, END]
    })
  }

  #textOf(job: RunJob): Uint8Array {
    const text = this.#texts.get(job) ?? Buffer.from(JSON.stringify(job))
    this.#texts.set(job, text)
    return text
  }
}

/** What a run that comes again and again is about: its schedule, or the active task that it looks after. */
function occasionOf({ source, dedupeKey, metadata }: RunJobOptions): string | undefined {
  const checkin = metadata?.taskCheckin
  if (source === 'task_checkin' && isRecord(checkin) && isText(checkin.taskId)) return `${source}:${checkin.taskId}`
  // The key of a schedule is its minute and what tells it from others.
  return source === 'cron' ? dedupeKey?.replace(/:\d+:/, ':') : undefined
}

function storedResult({ output, tokensUsed, activityIcons, hasReacted }: AgentRunResult): RunJob['result'] {
  return { output, tokensUsed, ...(activityIcons && { activityIcons }), ...(hasReacted && { hasReacted }) }
}

function withoutGaps<Fields extends object>(fields: Fields) {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as {
    [Field in keyof Fields]?: Exclude<Fields[Field], undefined>
  }
}
