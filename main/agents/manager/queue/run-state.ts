/** Where an agent stands in its runs, as the pages show it. */
import { isNumber, isRecord, isText } from '../../../../window-bridge/shapes.ts'
import type { RunSource } from '../../runtime/run-source.ts'
import { QueueFile } from './queue-file.ts'

/**
 * Both the type and the check on reading: a stored state that is not listed here becomes 'idle'.
 */
const STATES = ['idle', 'queued', 'running', 'waiting', 'retrying', 'completed', 'failed', 'blocked'] as const
const OUTCOMES = ['completed', 'failed', 'blocked'] as const

/**
 * A field that does not apply is absent, not undefined. `queuedJobs` is whatever the caller last
 * handed in; nothing here counts the queue. The outcome and end of the previous run stay while a
 * new one runs, so `lastRunFinishedAt` can be earlier than `lastRunStartedAt`.
 */
export type RunStateSnapshot = {
  state: (typeof STATES)[number]
  queuedJobs: number
  activeRunId?: string
  blockedReason?: string
  lastRunId?: string
  lastRunSource?: RunSource
  lastRunStatus?: (typeof OUTCOMES)[number]
  lastRunStartedAt?: number
  lastRunFinishedAt?: number
  updatedAt: number
}

type Dependencies = { agentDir: string | null; now: () => number; log: (message: string) => void }

export class RunStateStore {
  readonly #now: () => number
  readonly #file: QueueFile
  #snapshot: RunStateSnapshot

  constructor({ agentDir, now, log }: Dependencies) {
    this.#now = now
    this.#file = new QueueFile({ agentDir, name: 'run-state.json', log })
    this.#snapshot = readSnapshot(this.#file.read(), now())
  }

  /**
   * A copy, so that callers can't change the state behind the file's back. All fields are plain
   * values, so a shallow one is enough.
   */
  getSnapshot(): RunStateSnapshot {
    return { ...this.#snapshot }
  }

  /** What was running when the app ended is no longer, so the queue says how the agent stands. */
  recover(queuedJobs: number): RunStateSnapshot {
    // `syncQueueDepth` leaves a running state alone, so without this the agent would still show as
    // running after the restart.
    if (this.#snapshot.state === 'running') this.#snapshot.state = 'idle'
    const { state, queuedJobs: known } = this.#snapshot
    // When the count and the state agree already, nothing is written and `updatedAt` keeps its old
    // time.
    const isUpToDate = known === queuedJobs && state === (queuedJobs > 0 ? 'queued' : 'idle')
    return isUpToDate ? this.getSnapshot() : this.syncQueueDepth(queuedJobs)
  }

  /**
   * For a change in the queue, not in a run. An agent that was blocked turns idle or queued but
   * keeps its reason; coming from another state, the reason is cleared.
   */
  syncQueueDepth(queuedJobs: number): RunStateSnapshot {
    const { state, blockedReason } = this.#snapshot
    // The new count is dropped as well: the end of the run brings its own.
    if (state === 'running') return this.getSnapshot()
    return this.#change({
      state: queuedJobs > 0 ? 'queued' : 'idle',
      queuedJobs,
      activeRunId: undefined,
      blockedReason: state === 'blocked' ? blockedReason : undefined,
    })
  }

  markRunning(runId: string, source: RunSource, queuedJobs: number, startedAt = this.#now()): RunStateSnapshot {
    const run = { activeRunId: runId, lastRunId: runId, lastRunSource: source, lastRunStartedAt: startedAt }
    return this.#change({ state: 'running', queuedJobs, blockedReason: undefined, ...run })
  }

  /** For the user's approval, for example. */
  markWaiting(runId: string, source: RunSource, queuedJobs: number): RunStateSnapshot {
    // The run is still the active one, and `lastRunStartedAt` stays as it was, since waiting is
    // not a new start.
    const run = { activeRunId: runId, lastRunId: runId, lastRunSource: source }
    return this.#change({ state: 'waiting', queuedJobs, blockedReason: undefined, ...run })
  }

  markRetrying(runId: string, source: RunSource, queuedJobs: number): RunStateSnapshot {
    // Between two tries no run is active, but the last one is still named.
    const run = { activeRunId: undefined, lastRunId: runId, lastRunSource: source }
    return this.#change({ state: 'retrying', queuedJobs, blockedReason: undefined, ...run })
  }

  markCompleted(runId: string, source: RunSource, queuedJobs: number, at = this.#now()): RunStateSnapshot {
    return this.#end('completed', runId, source, queuedJobs, at)
  }

  markFailed(runId: string, source: RunSource, queuedJobs: number, at = this.#now()): RunStateSnapshot {
    return this.#end('failed', runId, source, queuedJobs, at)
  }

  markBlocked(
    runId: string,
    source: RunSource,
    queuedJobs: number,
    reason: string,
    at = this.#now(),
  ): RunStateSnapshot {
    return this.#end('blocked', runId, source, queuedJobs, at, reason)
  }

  /**
   * Work that waits outweighs a run that completed or failed: with 2 queued the state is 'queued',
   * with 0 it is the outcome itself. A blocked agent shows as blocked even with 2 queued.
   * `lastRunStatus` keeps the outcome either way. Without a reason, an older one is removed.
   */
  #end(
    outcome: (typeof OUTCOMES)[number],
    runId: string,
    source: RunSource,
    queuedJobs: number,
    at: number,
    blockedReason?: string,
  ) {
    return this.#change({
      state: outcome !== 'blocked' && queuedJobs > 0 ? 'queued' : outcome,
      queuedJobs,
      activeRunId: undefined,
      blockedReason,
      lastRunId: runId,
      lastRunStatus: outcome,
      lastRunSource: source,
      lastRunFinishedAt: at,
    })
  }

  /**
   * A field given as undefined is removed, and one that is not given stays. `updatedAt` comes
   * last, so no change can set it.
   */
  #change(changes: { [Field in keyof RunStateSnapshot]?: RunStateSnapshot[Field] | undefined }): RunStateSnapshot {
    const changed = { ...this.#snapshot, ...changes, updatedAt: this.#now() }
    this.#snapshot = Object.fromEntries(
      Object.entries(changed).filter(([, value]) => value !== undefined),
    ) as RunStateSnapshot
    // Passed as a function, so that a write that is put off stores the snapshot as it stands by
    // then.
    this.#file.write(() => this.#snapshot)
    return this.getSnapshot()
  }
}

/**
 * Each field is checked by itself, so one bad value does not cost the others. Without a usable
 * file the agent starts idle with an empty queue, and unknown fields are left behind.
 */
function readSnapshot(value: unknown, now: number): RunStateSnapshot {
  const stored = isRecord(value) ? value : {}
  const text = (name: string) => (isText(stored[name]) ? { [name]: stored[name] } : {})
  const number = (name: string) => (isNumber(stored[name]) ? { [name]: stored[name] } : {})
  const lastRunStatus = OUTCOMES.find((outcome) => outcome === stored.lastRunStatus)
  return {
    state: STATES.find((state) => state === stored.state) ?? 'idle',
    queuedJobs: isNumber(stored.queuedJobs) ? stored.queuedJobs : 0,
    ...text('activeRunId'),
    ...text('blockedReason'),
    ...text('lastRunId'),
    ...text('lastRunSource'),
    ...(lastRunStatus && { lastRunStatus }),
    ...number('lastRunStartedAt'),
    ...number('lastRunFinishedAt'),
    updatedAt: isNumber(stored.updatedAt) ? stored.updatedAt : now,
  }
}
