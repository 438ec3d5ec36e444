/*
 * Keeps one record per install job in memory, backed by a state file, and moves the records on as
 * jobs begin, end, wait or are looked at anew. Changes go through `update`, which stamps the time
 * and tells the owner by `onChange`. Nothing reaches the disk until the owner calls `save`. After
 * a detection, `reconcile` compares the records with what was found and decides which jobs are
 * skipped, queued or blocked; starting them is left to the caller.
 */
import type { BootstrapJobId } from '../../../../window-bridge/onboarding.ts'
import { BOOTSTRAP_JOBS, type BootstrapJob, isSatisfied } from './bootstrap-jobs.ts'
import {
  type BootstrapJobRecord,
  type BootstrapState,
  readBootstrapState,
  writeBootstrapState,
} from './bootstrap-state-file.ts'
import type { DependencyDetection } from './dependency-detection.ts'

type Change = Partial<BootstrapJobRecord>
type Dependencies = {
  locateFile: () => string
  now: () => number
  /**
   * Gets the whole new record and also the bare change, from which the runner tells progress from
   * a mere change of state.
   */
  onChange: (record: BootstrapJobRecord, change: Change) => void
  log: (message: string) => void
}

/** How far each install has come, and which of them the last detection calls for. */
export class BootstrapJobRecords {
  readonly #dependencies: Dependencies
  #openState: BootstrapState | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get detection(): DependencyDetection | null {
    return this.#state.detection
  }

  all(): BootstrapJobRecord[] {
    return [...this.#state.jobs.values()]
  }

  of(job: BootstrapJob): BootstrapJobRecord {
    return this.#state.jobs.get(job.id)!
  }

  update(job: BootstrapJob, change: Change) {
    // A new object replaces the old one, so a record handed out earlier keeps its values, and an
    // untouched record stays the same object.
    const record = { ...this.of(job), ...change, updatedAt: this.time() }
    this.#state.jobs.set(job.id, record)
    this.#dependencies.onChange(record, change)
  }

  begin(job: BootstrapJob, change: Change) {
    // The first start time survives a retry. `startedAt` and `error` come after the spread, so
    // `change` cannot override them.
    this.update(job, { ...change, startedAt: this.of(job).startedAt ?? this.time(), error: undefined })
  }

  end(job: BootstrapJob, change: Change) {
    // Here `error` comes before the spread: a failure passes its own, a success clears the old
    // one. Progress becomes 100 for failed jobs too.
    this.update(job, { error: undefined, ...change, progress: 100, completedAt: this.time() })
  }

  block(job: BootstrapJob) {
    const message = `Waiting for ${this.waitsFor(job).join(', ')}`
    this.update(job, { status: 'blocked', progress: 0, message, error: undefined })
  }

  /** The jobs that must end first. */
  waitsFor(job: BootstrapJob): BootstrapJobId[] {
    // A requirement is met by a finished job or by a detection that finds it satisfied. A failed
    // job meets nothing, so those that build on it go on waiting.
    return job.requires.filter((id) => {
      const required = BOOTSTRAP_JOBS.find((other) => other.id === id)!
      return !isDone(this.of(required)) && !isSatisfied(required, this.detection)
    })
  }

  /** Failed jobs are queued again only for somebody who then starts what is queued; else they keep their error. */
  reconcile(detection: DependencyDetection, { queuesFailed }: { queuesFailed: boolean }) {
    // Must be set before the loop, which judges the jobs by this detection.
    this.#state.detection = detection
    for (const job of BOOTSTRAP_JOBS) this.#reconcile(job, queuesFailed)
  }

  save() {
    const { locateFile } = this.#dependencies
    writeBootstrapState(locateFile(), this.time(), this.#state)
  }

  time(): string {
    return new Date(this.#dependencies.now()).toISOString()
  }

  /** A job at work is left alone: it decides for itself when it has ended. */
  #reconcile(job: BootstrapJob, queuesFailed: boolean) {
    const record = this.of(job)
    if (record.status === 'running' || record.status === 'waiting-terminal') return
    if (isSatisfied(job, this.detection)) {
      if (!isDone(record)) this.end(job, { status: 'skipped', message: `${job.title} already satisfied` })
    } else if (isDone(record)) {
      // Queued even if a requirement has gone too, since `startAutoJobs` and `startJob` check
      // `waitsFor` again before they run anything.
      this.#queue(job, `${job.title} is needed again`)
    } else if (record.status !== 'queued' && (record.status !== 'failed' || queuesFailed)) {
      if (this.waitsFor(job).length > 0) this.block(job)
      else this.#queue(job, `${job.title} is queued`)
    }
  }

  #queue(job: BootstrapJob, message: string) {
    // Drops the end of the earlier run but keeps `startedAt`.
    this.update(job, { status: 'queued', progress: 0, message, error: undefined, completedAt: undefined })
  }

  get #state(): BootstrapState {
    const { locateFile, log } = this.#dependencies
    // The file is read on first use and then no more; from there on memory is what counts, and
    // `save` overwrites the file with it.
    this.#openState ??= readBootstrapState(locateFile(), this.time(), log)
    return this.#openState
  }
}

function isDone({ status }: BootstrapJobRecord) {
  return status === 'completed' || status === 'skipped'
}
