/** The way to the processes that hold the orbs' databases and vectors. Each starts with the first call of its orb. */
import type { ChildProcess } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import type { Launch } from '../../../desktop/desktop-shell.ts'
import { ByteLines } from '../../byte-lines.ts'
import { stopProcessGroup } from '../../programs/run-program.ts'
import { spawnWithApp } from '../../programs/spawn-with-app.ts'
import { type OrbDataReply, readLine, writeLine } from './orb-data-lines.ts'
import type { OrbDataMethod } from './orb-data-process.ts'

/**
 * Sends each call to the child process of its orb and matches the replies to the callers by id. A
 * call finds or starts the process, leaves its promise in that process's waiting map and writes
 * one line to stdin; the reader of stdout settles the promise. A timeout, an idle process, an
 * ended child and the app itself all go through close, which forgets the process, stops it and
 * fails what still waits. The next call then starts a new one.
 */
type Waiting = { resolve: (result: unknown) => void; reject: (error: Error) => void }
type DataProcess = { child: ChildProcess; waiting: Map<number, Waiting>; end: NodeJS.Timeout }
type Dependencies = {
  scriptCommand: (script: string, args: string[], flags: string[]) => Launch
  getOrbDir: (orbId: string) => string
}

const SCRIPT = fileURLToPath(new URL('./orb-data-process.ts', import.meta.url))
/** The orb itself has given up by then. */
const ANSWER_TIMEOUT_MS = 30_000
/** Without a call. Each process holds 25 MB, and the app runs for weeks. */
const IDLE_MS = 1_800_000

export class OrbData {
  readonly #dependencies: Dependencies
  readonly #processes = new Map<string, DataProcess>()
  /**
   * Counted over all processes, so an id is never used twice while the app runs.
   */
  #lastId = 0

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  call(orbId: string, method: OrbDataMethod, ...args: unknown[]): Promise<unknown> {
    const { child, waiting, end } = this.#processes.get(orbId) ?? this.#start(orbId)
    // Starts the idle time anew with each call.
    end.refresh()
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      // A stuck query blocks its whole process, so one call without an answer ends it, and the
      // orb's other open calls fail with the same reason.
      const timeout = setTimeout(() => this.close(orbId, 'The database did not answer in time'), ANSWER_TIMEOUT_MS)
      const settle =
        <Value>(pass: (value: Value) => void) =>
        (value: Value) => {
          clearTimeout(timeout)
          waiting.delete(id)
          pass(value)
        }
      // Both ways out clear the timeout and remove the entry first, so a call settles once and a
      // later close doesn't meet it.
      waiting.set(id, { resolve: settle(resolve), reject: settle(reject) })
      child.stdin!.write(writeLine({ id, method, args }))
    })
  }

  /** What is still open fails. */
  close(orbId: string, reason = 'The database was closed'): void {
    const opened = this.#processes.get(orbId)
    if (!opened) return
    // Goes first, so that the exit of this child finds no entry, or that of a successor, and
    // doesn't close anything again.
    this.#processes.delete(orbId)
    clearTimeout(opened.end)
    stopProcessGroup(opened.child)
    for (const { reject } of opened.waiting.values()) reject(new Error(reason))
  }

  closeAll(): void {
    for (const orbId of [...this.#processes.keys()]) this.close(orbId)
  }

  #start(orbId: string): DataProcess {
    const { command, args, env } = this.#dependencies.scriptCommand(SCRIPT, [this.#dependencies.getOrbDir(orbId)], [])
    const child = spawnWithApp(command, args, {
      // The app's environment holds the keys of the user's model services.
      env,
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    const started: DataProcess = {
      child,
      waiting: new Map(),
      end: setTimeout(() => this.close(orbId), IDLE_MS).unref(),
    }
    const lines = new ByteLines()
    child.stdout!.on('data', (bytes: Buffer) => {
      for (const line of lines.add(bytes)) {
        const reply = readLine<OrbDataReply>(line)
        // There is no caller any more when the call was already settled; such a reply is dropped.
        const caller = started.waiting.get(reply.id)
        if ('error' in reply) caller?.reject(new Error(reply.error))
        else caller?.resolve(reply.result)
      }
    })
    child.stdin!.on('error', () => {}) // it has ended
    const end = () => {
      // The exit of an old child can arrive after a new one has started for the same orb. Only the
      // process that is still in the map may be closed.
      if (this.#processes.get(orbId) === started) this.close(orbId, 'The database has ended')
    }
    child.on('error', end)
    child.on('exit', end)
    this.#processes.set(orbId, started)
    return started
  }
}
