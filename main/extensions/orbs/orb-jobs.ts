/** Jobs that wake an orb's panel, also after a restart of the app. */
import { join } from 'node:path'
import { Cron } from 'croner'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

/**
 * Keeps each job twice, as a running timer in memory and as a record in scheduled-jobs.json, both
 * under the same key. Scheduling and cancelling change both; restore starts timers from the
 * records, and stopAll ends the timers but leaves the records. A job that is due passes its orb
 * and action to the one handler.
 */
export type OrbJob = { orbId: string; jobId: string; expression: string; action: string; enabled: boolean }

type Dependencies = { getUserDataRoot: () => string; logError: (message: string, error: unknown) => void }

export class OrbJobs {
  readonly #dependencies: Dependencies
  readonly #running = new Map<string, Cron>()
  #handler: ((orbId: string, action: unknown) => void) | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  setHandler(run: (orbId: string, action: unknown) => void): void {
    this.#handler = run
  }

  schedule(orbId: string, jobId: string, expression: string, action: string): { success: true; jobId: string } {
    const key = `${orbId}:${jobId}`
    // Comes before the write, so an expression that is refused throws before anything is stored. A
    // job with the same key is replaced in both places.
    this.#start(key, { orbId, jobId, expression, action, enabled: true })
    this.#write({ ...this.#read(), [key]: { orbId, jobId, expression, action, enabled: true } })
    return { success: true, jobId: key }
  }

  cancel(orbId: string, jobId: string): { success: true } {
    const key = `${orbId}:${jobId}`
    this.#stop(key)
    const { [key]: _cancelled, ...others } = this.#read()
    this.#write(others)
    return { success: true }
  }

  list(orbId: string): OrbJob[] {
    return Object.values(this.#read()).filter((job) => job.orbId === orbId)
  }

  restore(): void {
    for (const [key, job] of Object.entries(this.#read())) {
      if (!job.enabled) continue
      try {
        this.#start(key, job)
      } catch (error) {
        // One job that can't start is logged, and the others still get their turn.
        this.#dependencies.logError(`Failed to restore cron job ${key}:`, error)
      }
    }
  }

  stopAll(): void {
    for (const key of [...this.#running.keys()]) this.#stop(key)
  }

  #start(key: string, { orbId, expression, action }: OrbJob) {
    // The library also takes dates and words, which would be another promise than the orb was made.
    const fields = expression.trim().split(/\s+/).length
    if (fields !== 5 && fields !== 6) throw new Error(`Invalid cron expression: ${expression}`)
    let job: Cron
    try {
      // The handler is looked up when the job is due, so it may be set after the jobs were
      // started. With unref, a waiting job doesn't keep the process alive.
      job = new Cron(expression, { unref: true }, () => this.#handler?.(orbId, action))
    } catch {
      throw new Error(`Invalid cron expression: ${expression}`)
    }
    // The old timer stops only once the new one exists, so a bad expression leaves it running.
    this.#stop(key)
    this.#running.set(key, job)
  }

  #stop(key: string) {
    this.#running.get(key)?.stop()
    this.#running.delete(key)
  }

  #path() {
    return join(this.#dependencies.getUserDataRoot(), 'scheduled-jobs.json')
  }

  #read(): Record<string, OrbJob> {
    const file = readJsonFile(this.#path())
    // A file that can't be read counts as one without jobs.
    const jobs = file.ok ? file.value : {}
    const isJob = (job: unknown): job is OrbJob =>
      isRecord(job) && isText(job.orbId) && isText(job.expression) && isText(job.action)
    // Records without an orb, expression or action are left out. One without enabled passes, but
    // restore skips it.
    return isRecord(jobs)
      ? Object.fromEntries(Object.entries(jobs).filter((entry): entry is [string, OrbJob] => isJob(entry[1])))
      : {}
  }

  #write(jobs: Record<string, OrbJob>) {
    writeFileAtomically(this.#path(), JSON.stringify(jobs, null, 2))
  }
}
