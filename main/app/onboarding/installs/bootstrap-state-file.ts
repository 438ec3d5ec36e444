/*
 * Keeps the state of the installs in a JSON file between two runs of the app. Reading checks the
 * parsed file piece by piece and puts a new record wherever a stored one cannot be used, so the
 * result has one record for each job of the table, whatever the file held. Writing stores the same
 * data under a schema version, which reading compares before it uses anything else. The caller
 * passes in the current time as text.
 */
import { BOOTSTRAP_JOB_IDS, type BootstrapJobId } from '../../../../window-bridge/onboarding.ts'
import { isNumber, isRecord, isText, oneOf, orAbsent, recordOf } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
import { BOOTSTRAP_JOBS, type BootstrapJob } from './bootstrap-jobs.ts'
import type { DependencyDetection } from './dependency-detection.ts'

const JOB_STATUSES = [
  'pending',
  'queued',
  'blocked',
  'running',
  'waiting-terminal',
  'completed',
  'skipped',
  'failed',
] as const

/** Times are ISO texts. */
export type BootstrapJobRecord = {
  id: BootstrapJobId
  status: (typeof JOB_STATUSES)[number]
  /** 0 to 100. */
  progress: number
  message: string
  error?: string
  startedAt?: string
  completedAt?: string
  updatedAt: string
}

export type BootstrapState = {
  /** Every job, in the order of the table. */
  jobs: Map<BootstrapJobId, BootstrapJobRecord>
  detection: DependencyDetection | null
}

const isJobRecord = recordOf<BootstrapJobRecord>({
  id: oneOf(...BOOTSTRAP_JOB_IDS),
  status: oneOf(...JOB_STATUSES),
  progress: isNumber,
  message: isText,
  error: orAbsent(isText),
  startedAt: orAbsent(isText),
  completedAt: orAbsent(isText),
  updatedAt: isText,
})

/** An install that the last quit interrupted counts as not yet begun; a damaged file, as if nothing had ever run. */
export function readBootstrapState(path: string, now: string, log: (message: string) => void): BootstrapState {
  const file = readJsonFile(path)
  // Other reasons for a failed read pass without a message, but lead to the same empty state.
  if (!file.ok && file.reason === 'unreadable') log(`the installs start over, their state is unreadable: ${file.error}`)
  // A file with another schema version is treated like an empty one: all jobs are pending again
  // and the detection is null. Whoever changes the stored shape can rely on this by raising the
  // number here and in `writeBootstrapState`.
  const stored = file.ok && isRecord(file.value) && file.value.schemaVersion === 1 ? file.value : {}
  const records = isRecord(stored.jobs) ? stored.jobs : {}
  // Goes through the table, not through the file. Stored jobs that the table does not have are
  // dropped, those that it has gained start as pending, and the map keeps the table's order.
  return {
    jobs: new Map(BOOTSTRAP_JOBS.map((job) => [job.id, storedRecord(records[job.id], job) ?? newRecord(job, now)])),
    detection: isDetection(stored.detection) ? stored.detection : null,
  }
}

export function writeBootstrapState(path: string, now: string, { jobs, detection }: BootstrapState): void {
  // A Map would become `{}` in JSON, hence the plain object with the job ids as keys.
  const state = { schemaVersion: 1, updatedAt: now, jobs: Object.fromEntries(jobs), detection }
  writeFileAtomically(path, JSON.stringify(state, null, 2))
}

function newRecord({ id, description }: BootstrapJob, now: string): BootstrapJobRecord {
  return { id, status: 'pending', progress: 0, message: description, updatedAt: now }
}

/**
 * Null tells the caller to use a new record instead. The id inside must match the key under which
 * the record was stored.
 */
function storedRecord(stored: unknown, { id }: BootstrapJob): BootstrapJobRecord | null {
  if (!isJobRecord(stored) || stored.id !== id) return null
  // No installer of the earlier process is being followed any more, so these two would never move
  // on. Queued, blocked and failed records stay as they were.
  return stored.status === 'running' || stored.status === 'waiting-terminal' ? null : stored
}

/** As far as the jobs rely on it; the next detection replaces it. */
function isDetection(stored: unknown): stored is DependencyDetection {
  return isRecord(stored) && isRecord(stored.tools) && isRecord(stored.defaultOllamaModel)
}
