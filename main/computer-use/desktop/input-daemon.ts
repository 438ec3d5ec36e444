/**
 * The program that moves the pointer, types and takes pictures. It is started by the first command and stays, so that a click
 * costs one line there and one back. Answers have no ids: they belong to the commands in the order in which these were sent.
 */
import type { ChildProcess } from 'node:child_process'
import type { Writable } from 'node:stream'
import type { Launch } from '../../../desktop/desktop-shell.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { ByteLines } from '../../byte-lines.ts'
import { parseJson } from '../../parse-json.ts'
import { spawnWithApp } from '../../programs/spawn-with-app.ts'
import type { InputDaemonCommand, InputDaemonReply } from './input-command.ts'

const COMMAND_TIMEOUT_MS = 5_000
/** A picture for a chat, say, is no reason to keep it for ever. */
const IDLE_MS = 5 * 60_000
/** More than that is left only by a daemon that no longer reads. */
const MAX_WAITING_BYTES = 1_000_000

type Dependencies = {
  launch: () => Promise<Launch>
  environment: NodeJS.ProcessEnv
  /** So that a later session can end it when this process could not. */
  recordDaemonPid: (pid: number) => void
}

export class InputDaemon {
  readonly #dependencies: Dependencies
  #running: Promise<RunningDaemon> | null = null
  #idle: NodeJS.Timeout | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** The signal stops the daemon in the middle of the command. One that is still starting goes on, for the next command. */
  async sendCommand(command: InputDaemonCommand, signal?: AbortSignal): Promise<InputDaemonReply> {
    clearTimeout(this.#idle)
    this.#idle = setTimeout(() => this.stopInputDaemon(), IDLE_MS).unref()
    const daemon = await this.#start()
    signal?.throwIfAborted()
    const stop = () => this.stopInputDaemon()
    signal?.addEventListener('abort', stop, { once: true })
    try {
      return await daemon.send(command)
    } catch (error) {
      // It may have left a button down. A successor puts that right when it starts.
      const needsSuccessor = daemon.wasKilled && !this.#running && command.action !== 'cursor_position'
      if (needsSuccessor) this.sendCommand({ action: 'cursor_position' }).catch(() => {})
      throw error
    } finally {
      signal?.removeEventListener('abort', stop)
    }
  }

  stopInputDaemon(): void {
    clearTimeout(this.#idle)
    const running = this.#running
    this.#running = null
    running?.then((daemon) => daemon.stop('SIGTERM')).catch(() => {})
  }

  #start(): Promise<RunningDaemon> {
    if (this.#running) return this.#running
    const starting = this.#launch(() => {
      if (this.#running === starting) this.#running = null
    })
    this.#running = starting
    return starting
  }

  async #launch(onGone: () => void): Promise<RunningDaemon> {
    const { launch, environment, recordDaemonPid } = this.#dependencies
    try {
      const { command, args, env } = await launch()
      const child = spawnWithApp(command, args, { env: { ...environment, ...env }, stdio: ['pipe', 'pipe', 'ignore'] })
      if (child.pid) recordDaemonPid(child.pid)
      const daemon = new RunningDaemon(child, onGone)
      await daemon.send({ action: 'cursor_position' }) // it answers once it is ready
      return daemon
    } catch (error) {
      onGone()
      throw error
    }
  }
}

type Pending = { resolve: (reply: InputDaemonReply) => void; reject: (error: Error) => void; timer: NodeJS.Timeout }

/** Has a queue of its own: what becomes of it is nothing to the commands of its successor. */
class RunningDaemon {
  readonly #child: ChildProcess
  readonly #onGone: () => void
  readonly #pending: Pending[] = []
  readonly #lines = new ByteLines()
  #wasKilled = false

  constructor(child: ChildProcess, onGone: () => void) {
    this.#child = child
    this.#onGone = onGone
    child.stdout!.on('data', (bytes: Buffer) => {
      for (const line of this.#lines.add(bytes)) if (line.trim()) this.#answer(line)
    })
    child.stdin!.on('error', () => {}) // the exit tells more
    child.once('exit', (code, signal) => this.#fail(new Error(`daemon exited (code=${code}, signal=${signal})`)))
    child.once('error', (error) => this.#fail(error))
  }

  get wasKilled(): boolean {
    return this.#wasKilled
  }

  send(command: InputDaemonCommand): Promise<InputDaemonReply> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.#giveUp(pending, 'daemon command timeout (5s)'), COMMAND_TIMEOUT_MS)
      const pending = { resolve, reject, timer }
      this.#pending.push(pending)
      const input = this.#child.stdin as Writable
      input.write(`${JSON.stringify(command)}\n`)
      if (input.writableLength > MAX_WAITING_BYTES) this.#giveUp(pending, 'daemon stdin backpressure')
    })
  }

  stop(signal: NodeJS.Signals): void {
    this.#onGone()
    this.#child.kill(signal)
  }

  #answer(line: string): void {
    const pending = this.#pending.shift()
    clearTimeout(pending?.timer)
    pending?.resolve(parseReply(line))
  }

  /** The answer would still come, and then be taken for that of the next command. */
  #giveUp(pending: Pending, reason: string): void {
    clearTimeout(pending.timer)
    const index = this.#pending.indexOf(pending)
    if (index !== -1) this.#pending.splice(index, 1)
    pending.reject(new Error(reason))
    this.#wasKilled = true
    this.stop('SIGKILL')
  }

  #fail(error: Error): void {
    this.#onGone()
    for (const { reject, timer } of this.#pending.splice(0)) {
      clearTimeout(timer)
      reject(error)
    }
  }
}

function parseReply(line: string): InputDaemonReply {
  const reply = parseJson(line)
  return isRecord(reply) && 'ok' in reply
    ? (reply as InputDaemonReply)
    : { ok: false, error: 'invalid daemon response' }
}
