/**
 * Starts the coding CLIs and knows which are running. They end with the app. Where even that has failed, the sweep ends them, and
 * only them: the user may have started the same programs in a terminal.
 */
import { delimiter } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isProcessRunning } from '../../programs/is-process-running.ts'
import type { LocalPrograms } from '../../programs/local-programs.ts'
import { type CliCommand, CliProcess, type CliReaders } from './cli-process.ts'
import type { CliShims } from './cli-shims.ts'
import { type ProcessNote, ProcessNotes } from './process-notes.ts'
import { readProcessStart } from './process-start.ts'

const CHILD_KILL_GRACE_MS = 3_000
const ORPHAN_SWEEP_INTERVAL_MS = 60_000

type Dependencies = {
  programs: LocalPrograms
  shims: CliShims
  /** Of the computer, not of an account. */
  notesFolder: string
  log: (message: string) => void
}

type Start = Omit<CliCommand, 'environment'> & {
  /** What the program finds in its environment beyond that of the app; `undefined` takes a variable away. */
  environment?: NodeJS.ProcessEnv
}

export class CliProcesses {
  readonly #dependencies: Dependencies
  readonly #notes: ProcessNotes
  readonly #running = new Map<number, { label: string; process: CliProcess }>()
  #sweepTimer: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#notes = new ProcessNotes(dependencies.notesFolder)
  }

  /** `label` says in the log what the process is for. */
  start(label: string, { environment, ...command }: Start, readers: CliReaders): CliProcess {
    const child = new CliProcess(
      { ...command, environment: this.#environmentFor(command.program, environment) },
      readers,
    )
    const { pid } = child
    if (pid) {
      this.#running.set(pid, { label, process: child })
      const noted = this.#note(pid, label)
      child.ended.then(async () => {
        this.#running.delete(pid)
        await noted
        this.#forget(pid)
      })
    }
    return child
  }

  /** For the end of the app, which may come before the three seconds that each program is given. */
  cleanupAll(): void {
    if (this.#running.size === 0) return
    this.#log(`cleanupAll: sending SIGTERM to ${this.#running.size} tracked PIDs`)
    for (const [pid, { label, process }] of this.#running) {
      this.#log(`SIGTERM → PID ${pid} (${label})`)
      process.stop()
    }
  }

  startOrphanReaper(): void {
    if (this.#sweepTimer) return
    const sweep = () => {
      this.reapOrphanCliProcesses().catch((error) => this.#log(`the orphan sweep failed: ${errorMessage(error)}`))
    }
    this.#sweepTimer = setInterval(sweep, ORPHAN_SWEEP_INTERVAL_MS).unref()
    sweep()
  }

  stopOrphanReaper(): void {
    clearInterval(this.#sweepTimer)
    this.#sweepTimer = undefined
  }

  async reapOrphanCliProcesses(): Promise<void> {
    for (const note of this.#notes.readAll()) {
      if (this.#running.has(note.pid) || (await this.#isSame(note.app))) continue
      if (await this.#isSame(note)) {
        this.#log(`killed orphan PID ${note.pid} (${note.label})`)
        signalGroup(note.pid, 'SIGTERM')
        setTimeout(() => this.#killOrphan(note), CHILD_KILL_GRACE_MS).unref()
      } else this.#forget(note.pid)
    }
  }

  async #killOrphan(note: ProcessNote) {
    if (await this.#isSame(note)) signalGroup(note.pid, 'SIGKILL')
    this.#forget(note.pid)
  }

  async #note(pid: number, label: string): Promise<void> {
    const [start, appStart] = await Promise.all([this.#readStart(pid), this.#readStart(process.pid)])
    if (!start || !appStart) return
    try {
      this.#notes.write({ pid, start, label, app: { pid: process.pid, start: appStart } })
    } catch (error) {
      this.#log(`PID ${pid} (${label}) could not be noted: ${errorMessage(error)}`)
    }
  }

  #forget(pid: number) {
    try {
      this.#notes.remove(pid)
    } catch (error) {
      this.#log(`the note of PID ${pid} could not be removed: ${errorMessage(error)}`)
    }
  }

  async #isSame({ pid, start }: { pid: number; start: string }): Promise<boolean> {
    return isProcessRunning(pid) && (await this.#readStart(pid)) === start
  }

  #readStart(pid: number) {
    return readProcessStart(pid, this.#dependencies.programs)
  }

  #environmentFor(program: string, changes: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
    const environment = this.#dependencies.programs.environmentFor(program)
    const path = [this.#prepareShims(), environment.PATH].filter(Boolean).join(delimiter)
    return { ...environment, PATH: path, ...changes }
  }

  /** On a full disk the CLIs work without them. */
  #prepareShims(): string | undefined {
    try {
      return this.#dependencies.shims.ensureCliShimDir()
    } catch (error) {
      this.#log(`the shims could not be written: ${errorMessage(error)}`)
      return undefined
    }
  }

  #log(message: string) {
    this.#dependencies.log(`[process-cleanup] ${message}`)
  }
}

/** Each CLI leads a group of its own. */
function signalGroup(leader: number, signal: NodeJS.Signals) {
  try {
    process.kill(-leader, signal)
  } catch {
    // It has ended meanwhile.
  }
}
