/**
 * Installs the developer tools that are missing: looks what is there, starts the installs that need nobody, each after those
 * that it builds on, and tells its listeners how they come along. Every change is kept, so that the wizard can be closed
 * and opened again meanwhile.
 */
import { join } from 'node:path'
import timers from 'node:timers/promises'
import type { BootstrapJobId } from '../../../../window-bridge/onboarding.ts'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { plainFailure } from '../../../plain-failure.ts'
import type { LocalPrograms } from '../../../programs/local-programs.ts'
import type { ProgramResult } from '../../../programs/run-program.ts'
import { BootstrapJobRecords } from './bootstrap-job-records.ts'
import { BOOTSTRAP_JOBS, type BootstrapJob, isSatisfied } from './bootstrap-jobs.ts'
import { BootstrapLock } from './bootstrap-lock.ts'
import type { BootstrapJobRecord } from './bootstrap-state-file.ts'
import type { DependencyDetection, DependencyDetectors } from './dependency-detection.ts'
import { buildTerminalScript, installerCommand, terminalAppleScript } from './installer-scripts.ts'
import type { OllamaModels, OllamaPullProgress } from './ollama-models.ts'

const KEPT_EVENTS = 200
const LOCK_RETRY_MS = 60_000
const MAX_ERROR_LENGTH = 1_000
/** Where a user may not write into npm's own folder. The programs of this one are found like all others. */
const USERS_OWN_NPM_FOLDER = '--prefix=~/.npm-global'
const TERMINAL_TIMEOUT_MS = 3 * 60_000 // macOS may ask the user first
const TERMINAL_WATCH_INTERVAL_MS = 2_000
const TERMINAL_WATCH_MS = 30 * 60_000

export type BootstrapRunnerSnapshot = {
  updatedAt: string
  locked: boolean
  jobs: BootstrapJobRecord[]
  detection: DependencyDetection | null
}

type EventContent =
  | { type: 'detection-start' | 'lock-busy'; message: string }
  | { type: 'detection-complete'; message: string; detection: DependencyDetection }
  | { type: 'snapshot'; snapshot: BootstrapRunnerSnapshot }
  | {
      type: 'job-progress' | 'job-state'
      jobId: BootstrapJobId
      job: BootstrapJobRecord
      message: string
      error?: string
    }
export type BootstrapRunnerEvent = { seq: number; timestamp: string } & EventContent
type Listener = (event: BootstrapRunnerEvent) => void

type Dependencies = {
  deviceFolder: () => string
  detectors: DependencyDetectors
  programs: LocalPrograms
  ollamaModels: OllamaModels
  platform: NodeJS.Platform
  now: () => number
  log: (message: string) => void
}

export class BootstrapJobRunner {
  readonly #dependencies: Dependencies
  readonly #records: BootstrapJobRecords
  readonly #lock: BootstrapLock
  readonly #runs = new Map<BootstrapJobId, Promise<BootstrapJobRecord>>()
  readonly #listeners = new Set<Listener>()
  readonly #quit = new AbortController()
  /** One look is taken after the other: a slow one that ended last would tell what was there before an install. */
  #lastLook: Promise<unknown> = Promise.resolve()
  /** While another process holds the lock, or one that crashed has left it. */
  #nextTry: NodeJS.Timeout | undefined
  #recentEvents: BootstrapRunnerEvent[] = []
  #eventCount = 0

  constructor(dependencies: Dependencies) {
    const { deviceFolder, now, log } = dependencies
    this.#dependencies = dependencies
    this.#lock = new BootstrapLock(() => join(deviceFolder(), 'onboarding-bootstrap.lock'), now)
    this.#records = new BootstrapJobRecords({
      locateFile: () => join(deviceFolder(), 'onboarding-bootstrap-state.json'),
      now,
      log,
      onChange: (job, { progress }) => {
        const type = progress === undefined ? 'job-state' : 'job-progress'
        this.#emit({ type, jobId: job.id, job, message: job.message, error: job.error })
      },
    })
  }

  /** Looks what is missing and begins to install it; answers before the installs end. */
  async start(): Promise<BootstrapRunnerSnapshot> {
    clearTimeout(this.#nextTry)
    if (!this.#acquireLock('detect')) {
      this.#nextTry = setTimeout(() => this.#startAgain(), LOCK_RETRY_MS).unref()
      return this.getSnapshot()
    }
    try {
      await this.#lookAgain({ queuesFailed: true })
      this.#emit({ type: 'snapshot', snapshot: this.getSnapshot() })
    } finally {
      this.#lock.release()
    }
    this.#startAutoJobsSoon()
    return this.getSnapshot()
  }

  getSnapshot(): BootstrapRunnerSnapshot {
    const records = this.#records
    return { updatedAt: records.time(), locked: this.#lock.held, jobs: records.all(), detection: records.detection }
  }

  /** Resolves when the install has ended, well or not; one in the Terminal, when its window is open. */
  async startJob(id: string): Promise<BootstrapJobRecord> {
    const job = BOOTSTRAP_JOBS.find((known) => known.id === id)
    if (!job) throw new Error(`Unknown onboarding bootstrap job: ${id}`)
    const current = this.#runs.get(job.id)
    if (current) return current
    const run = this.#startJob(job).finally(() => this.#runs.delete(job.id))
    this.#runs.set(job.id, run)
    return run
  }

  rerunDetectors(): Promise<DependencyDetection> {
    return this.#lookAgain({ queuesFailed: false })
  }

  async startAutoJobs(): Promise<void> {
    for (const job of BOOTSTRAP_JOBS) {
      if (this.#quit.signal.aborted) return
      const isReady = this.#records.of(job).status === 'queued' && this.#records.waitsFor(job).length === 0
      if (!job.autoStart || !isReady) continue
      await this.startJob(job.id).catch((error) => this.#log(`${job.id} did not start`, error))
    }
  }

  /** Answers the function that unsubscribes. With `replay` the listener first gets the events so far. */
  onBootstrapEvent(listener: Listener, replay = true): () => void {
    if (replay) for (const event of this.#recentEvents) listener(event)
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** For the quit. Installs that are cut off start anew the next time. */
  close() {
    this.#quit.abort()
    clearTimeout(this.#nextTry)
    this.#lock.close()
  }

  #lookAgain(options: { queuesFailed: boolean }): Promise<DependencyDetection> {
    this.#emit({ type: 'detection-start', message: 'Checking developer tools' })
    const look = this.#lastLook.then(async () => {
      const detection = await this.#dependencies.detectors.detectDependencies()
      this.#records.reconcile(detection, options)
      this.#save()
      this.#emit({ type: 'detection-complete', message: 'Developer tool check complete', detection })
      return detection
    })
    this.#lastLook = look.catch(() => {}) // whoever asked for it is told
    return look
  }

  #startAgain() {
    this.start().catch((error) => this.#log('the installs did not start', error))
  }

  async #startJob(job: BootstrapJob): Promise<BootstrapJobRecord> {
    const { status } = this.#records.of(job)
    const isStartable = status === 'pending' || status === 'queued' || status === 'blocked' || status === 'failed'
    if (isStartable && this.#records.waitsFor(job).length > 0) {
      this.#records.block(job)
      this.#save()
    } else if (isStartable && this.#acquireLock(job.id)) {
      try {
        await this.#run(job)
      } catch (error) {
        this.#fail(job, `${job.title} failed`, errorMessage(error))
      } finally {
        this.#lock.release()
      }
    }
    return this.#records.of(job)
  }

  #run(job: BootstrapJob): Promise<void> {
    switch (job.mode) {
      case 'background':
        return this.#runInBackground(job)
      case 'terminal':
        return this.#runInTerminal(job)
      case 'ollama':
        return this.#pullModel(job)
    }
  }

  async #runInBackground(job: BootstrapJob<'background'>) {
    this.#begin(job, { status: 'running', progress: 5, message: `Running ${job.title}` })
    const result = await this.#runInstaller(job)
    if (!result.ok) return this.#fail(job, `${job.title} failed`, result.error)

    if (isSatisfied(job, await this.rerunDetectors())) return this.#complete(job)
    const [target] = job.installs
    const error = `${target} detector did not pass after install`
    this.#fail(job, `${job.title} finished, but ${target} is still missing`, error)
  }

  async #runInstaller({ run, timeoutMs }: BootstrapJob<'background'>): Promise<ProgramResult> {
    const { programs } = this.#dependencies
    if ('address' in run) return programs.run('/bin/bash', ['-lc', `set -e; ${installerCommand(run)}`], timeoutMs)
    const program = (await programs.findWithLoginShell(run.program)) ?? run.program
    const result = await programs.run(program, run.args, timeoutMs)
    const mayNotWrite = run.program === 'npm' && !result.ok && result.error.includes('EACCES')
    return mayNotWrite ? programs.run(program, [...run.args, USERS_OWN_NPM_FOLDER], timeoutMs) : result
  }

  async #runInTerminal(job: BootstrapJob<'terminal'>) {
    const { platform, programs } = this.#dependencies
    if (platform !== 'darwin') return this.#askForInstall(job)
    const notOpened = `${job.title} could not open Terminal`
    this.#begin(job, { status: 'waiting-terminal', progress: 10, message: `${job.title} is waiting in Terminal` })
    const script = terminalAppleScript(buildTerminalScript(job))
    const opened = await programs.runAppleScript(script, TERMINAL_TIMEOUT_MS)
    if (!opened.ok) return this.#fail(job, notOpened, opened.error)
    this.#watchTerminal(job).catch((error) => this.#log(`${job.id} is no longer watched`, error))
  }

  /** Only a Mac's Terminal can be told what to run. Elsewhere the user installs it, then starts the job again. */
  async #askForInstall(job: BootstrapJob<'terminal'>) {
    if (isSatisfied(job, await this.rerunDetectors())) return this.#startAutoJobsSoon()
    this.#fail(job, `${job.title} failed`, job.byHand)
  }

  /** What happens in the window stays there, so the installed tool is the only sign of success. */
  async #watchTerminal(job: BootstrapJob<'terminal'>) {
    const { detectors, now } = this.#dependencies
    const endsAt = now() + TERMINAL_WATCH_MS
    while (!job.installs.every((tool) => detectors.isInstalled(tool))) {
      if (now() >= endsAt) {
        const error = `${job.installs} did not appear within 30 minutes. Start the install again if its window is closed.`
        return this.#fail(job, `${job.title} failed`, error)
      }
      await timers.setTimeout(TERMINAL_WATCH_INTERVAL_MS, null, { signal: this.#quit.signal, ref: false })
    }
    await this.rerunDetectors()
    this.#complete(job)
  }

  async #pullModel(job: BootstrapJob<'ollama'>) {
    this.#begin(job, { status: 'running', progress: 5, message: `Starting ${job.title}` })
    const onProgress = (progress: OllamaPullProgress) => this.#showPull(job, progress)
    const result = await this.#dependencies.ollamaModels.pullOllamaModel({ onProgress, signal: this.#quit.signal })
    if (!result.ok) return this.#fail(job, `${job.title} failed`, result.error)
    await this.rerunDetectors()
    this.#complete(job)
  }

  /** The daemon reports many times a second; only what the user would see is passed on and kept. */
  #showPull(job: BootstrapJob, { phase, status: message, percent }: OllamaPullProgress) {
    const shown = this.#records.of(job)
    const progress = percent ?? shown.progress
    if (message === shown.message && progress === shown.progress) return
    this.#records.update(job, { progress, message, error: phase === 'error' ? message : undefined })
    this.#save()
  }

  #begin(job: BootstrapJob, change: Partial<BootstrapJobRecord>) {
    this.#records.begin(job, change)
    this.#save()
  }

  #complete(job: BootstrapJob) {
    this.#records.end(job, { status: 'completed', message: `${job.title} complete` })
    this.#save()
    this.#startAutoJobsSoon()
  }

  #fail(job: BootstrapJob, message: string, error: string) {
    if (this.#quit.signal.aborted) return // what the quit has cut off did not fail
    this.#dependencies.log(`${message}: ${error}`)
    this.#records.end(job, { status: 'failed', message, error: shortReason(error) })
    this.#save()
  }

  #save() {
    if (!this.#quit.signal.aborted) this.#records.save()
  }

  #acquireLock(reason: string): boolean {
    try {
      if (this.#lock.acquire(reason)) return true
    } catch (error) {
      this.#log('the lock cannot be taken', error)
    }
    this.#emit({ type: 'lock-busy', message: `Onboarding bootstrap is locked by another process (${reason})` })
    return false
  }

  #startAutoJobsSoon() {
    setImmediate(() => this.startAutoJobs())
  }

  #emit(content: EventContent) {
    const event = { seq: ++this.#eventCount, timestamp: this.#records.time(), ...content }
    this.#recentEvents = [...this.#recentEvents, event].slice(-KEPT_EVENTS)
    for (const listener of this.#listeners) listener(event)
  }

  #log(message: string, error: unknown) {
    if (!this.#quit.signal.aborted) this.#dependencies.log(`${message}: ${errorMessage(error)}`)
  }
}

/** Installers warn and report at length before they say what went wrong. */
function shortReason(output: string): string {
  const lines = plainFailure(output).split('\n')
  const first = lines.findIndex((line) => /error|^No connection/i.test(line))
  return lines.slice(Math.max(first, 0)).join('\n').slice(0, MAX_ERROR_LENGTH)
}
