/** The installs as the pages see them: fewer states than the runner has, and times in milliseconds. */
import type {
  BootstrapEvent,
  BootstrapJobs,
  BootstrapJobView,
  BootstrapSnapshot,
} from '../../../../window-bridge/onboarding.ts'
import type { BootstrapRunnerEvent, BootstrapRunnerSnapshot } from './bootstrap-job-runner.ts'
import { BOOTSTRAP_JOBS } from './bootstrap-jobs.ts'
import type { BootstrapJobRecord } from './bootstrap-state-file.ts'

/**
 * A job that waits for another one looks queued to the pages. `satisfies` makes the type check
 * fail when the runner gains a status that has no counterpart here.
 */
const PAGE_STATUS = {
  pending: 'idle',
  queued: 'queued',
  blocked: 'queued',
  running: 'running',
  'waiting-terminal': 'waiting-for-user',
  completed: 'succeeded',
  skipped: 'skipped',
  failed: 'failed',
} as const satisfies Record<BootstrapJobRecord['status'], BootstrapJobView['status']>

/**
 * The start and the end of a detection reach the pages under the same type, and so do a job's
 * progress and its change of state.
 */
const PAGE_EVENT = {
  snapshot: 'snapshot',
  'detection-start': 'detector-updated',
  'detection-complete': 'detector-updated',
  'job-progress': 'job-updated',
  'job-state': 'job-updated',
  'lock-busy': 'job-log',
} as const satisfies Record<BootstrapRunnerEvent['type'], BootstrapEvent['type']>

export function toJobView(record: BootstrapJobRecord): BootstrapJobView {
  const { id, status, progress, message, error, startedAt, updatedAt, completedAt } = record
  // Holds as long as the table has an entry for each id that a record can carry.
  const job = BOOTSTRAP_JOBS.find((known) => known.id === id)!
  return {
    id,
    status: PAGE_STATUS[status],
    label: job.title,
    progress,
    message,
    error,
    requiresTerminal: job.mode === 'terminal',
    startedAt: inMilliseconds(startedAt),
    updatedAt: inMilliseconds(updatedAt),
    completedAt: inMilliseconds(completedAt),
  }
}

/**
 * With jobs that are completed, running and blocked, in this order, the second becomes
 * `activeJobId` and the third is the only one in `queuedJobIds`.
 */
export function toBootstrapSnapshot({ updatedAt, locked, jobs }: BootstrapRunnerSnapshot): BootstrapSnapshot {
  const views = jobs.map(toJobView)
  // Compares the statuses of the pages, so a job that waits for its terminal window is active too.
  // If several are, the first in the order of `jobs` wins.
  const active = views.find(({ status }) => status === 'running' || status === 'waiting-for-user')
  // `running` can be true while `activeJobId` is null, namely when the lock is held but no job is
  // active.
  return {
    running: locked || active !== undefined,
    jobs: Object.fromEntries(views.map((view) => [view.id, view])) as BootstrapJobs,
    queuedJobIds: views.filter(({ status }) => status === 'queued').map(({ id }) => id),
    activeJobId: active?.id ?? null,
    updatedAt: Date.parse(updatedAt),
  }
}

/**
 * The runner's events differ in what they carry. Each `in` check copies a part only if the event
 * has it, so a missing part leaves no key behind instead of one that is undefined.
 */
export function toBootstrapEvent(event: BootstrapRunnerEvent): BootstrapEvent {
  return {
    type: PAGE_EVENT[event.type],
    timestamp: Date.parse(event.timestamp),
    ...('message' in event && { message: event.message }),
    ...('job' in event && { jobId: event.jobId, job: toJobView(event.job) }),
    ...('snapshot' in event && { snapshot: toBootstrapSnapshot(event.snapshot) }),
  }
}

/**
 * A job that has not started has no time yet. Parsing undefined would give NaN, so it is passed on
 * as it is. '1970-01-01T00:00:01.000Z' becomes 1000.
 */
function inMilliseconds(time: string | undefined): number | undefined {
  return time === undefined ? undefined : Date.parse(time)
}
