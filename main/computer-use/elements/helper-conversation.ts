/**
 * Talks with a helper program that answers each line of JSON with another one. Answers have no ids: they belong to the requests in
 * the order in which these were sent. Before the first it says that it is ready. A program that has ended is started again.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import type { Launch } from '../../../desktop/desktop-shell.ts'
import { isRecord } from '../../../window-bridge/shapes.ts'
import { ByteLines } from '../../byte-lines.ts'
import { parseJson } from '../../parse-json.ts'

const READY_TIMEOUT_MS = 3_000
const ANSWER_TIMEOUT_MS = 3_000
const MAX_RESTARTS = 3
const RESTART_DELAY_MS = 500
const LOGGED_CHARACTERS = 100

export type HelperAnswer = Record<string, unknown>
type Waiting = { resolve: (answer: HelperAnswer) => void; reject: (error: Error) => void }
type Helper = { child: ChildProcess; waiting: Waiting[]; isReady: boolean; hasStarted: PromiseWithResolvers<void> }

export type HelperConversationDependencies = {
  /** Stands in errors and, as a tag, in the log. */
  name: string
  launch: () => Promise<Launch>
  environment: NodeJS.ProcessEnv
  log: (message: string) => void
}

export class HelperConversation {
  readonly #dependencies: HelperConversationDependencies
  #helper: Helper | undefined
  #starting: Promise<void> | undefined
  #restartCount = 0
  #restart: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(dependencies: HelperConversationDependencies) {
    this.#dependencies = dependencies
  }

  get isReady(): boolean {
    return this.#helper?.isReady ?? false
  }

  /** Resolves when it is ready, has had the time for it, or has ended. Rejects where there is no such program. */
  async start(): Promise<void> {
    if (this.isReady || this.#isClosed) return
    clearTimeout(this.#restart)
    this.#starting ??= this.#startHelper().finally(() => {
      this.#starting = undefined
    })
    await this.#starting
  }

  /** `timeoutMessage` is the error when no answer comes. Once the signal is aborted, the program does nothing more of it. */
  ask(request: object, timeoutMessage: string, signal?: AbortSignal): Promise<HelperAnswer> {
    const helper = this.#helper
    if (!helper) return Promise.reject(new Error(`${this.#dependencies.name} not running`))
    const { promise, resolve, reject } = Promise.withResolvers<HelperAnswer>()
    const giveUp = (error: unknown) => {
      reject(error)
      // Its answer would still come, and be taken for that of the next request.
      this.#end(helper)
      this.start().catch((failure) => this.#log(`Restart failed: ${failure.message}`))
    }
    const abort = () => giveUp(signal!.reason)
    const timer = setTimeout(() => giveUp(new Error(timeoutMessage)), ANSWER_TIMEOUT_MS)
    signal?.addEventListener('abort', abort)
    helper.waiting.push({ resolve, reject })
    helper.child.stdin!.write(`${JSON.stringify(request)}\n`)
    return promise.finally(() => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    })
  }

  /** For good. */
  close(): void {
    this.#isClosed = true
    clearTimeout(this.#restart)
    if (this.#helper) this.#end(this.#helper, 'shutting down')
  }

  async #startHelper(): Promise<void> {
    const { launch, environment } = this.#dependencies
    const { command, args, env } = await launch()
    if (this.#isClosed) return
    const child = spawn(command, args, { env: { ...environment, ...env } })
    const helper: Helper = { child, waiting: [], isReady: false, hasStarted: Promise.withResolvers() }
    this.#helper = helper
    const lines = new ByteLines()
    child.stdout.on('data', (bytes: Buffer) => {
      for (const line of lines.add(bytes)) if (line.trim()) this.#hear(helper, line)
    })
    child.stderr.on('data', (bytes: Buffer) => this.#log(`stderr: ${bytes.toString().trim()}`))
    child.stdin.on('error', () => {}) // the exit tells more
    child.once('error', (error) => {
      this.#log(`Process error: ${error.message}`)
      this.#recover(helper)
    })
    child.once('exit', (code, signal) => {
      if (this.#helper === helper) this.#log(`Process exited: code=${code} signal=${signal}`)
      this.#recover(helper)
    })
    const timer = setTimeout(() => {
      this.#log('Ready timeout — process may not have started correctly')
      this.#becomeReady(helper)
    }, READY_TIMEOUT_MS)
    await helper.hasStarted.promise
    clearTimeout(timer)
  }

  #hear(helper: Helper, line: string): void {
    const answer = parseJson(line)
    const start = line.slice(0, LOGGED_CHARACTERS)
    if (!isRecord(answer)) this.#log(`Invalid JSON: ${start}`)
    else if (answer['ready'] === true) this.#becomeReady(helper)
    else {
      const waiting = helper.waiting.shift()
      if (!waiting) this.#log(`Response with no pending request: ${start}`)
      waiting?.resolve(answer)
    }
  }

  #becomeReady(helper: Helper): void {
    if (this.#helper !== helper) return
    helper.isReady = true
    this.#restartCount = 0
    helper.hasStarted.resolve()
  }

  #end(helper: Helper, reason = 'process crashed'): void {
    if (this.#helper === helper) this.#helper = undefined
    for (const { reject } of helper.waiting.splice(0)) reject(new Error(`${this.#dependencies.name} ${reason}`))
    helper.hasStarted.resolve()
    helper.child.stdin?.end()
    helper.child.kill()
  }

  #recover(helper: Helper): void {
    if (this.#helper !== helper) return // it was told to end
    this.#end(helper)
    if (this.#restartCount >= MAX_RESTARTS) return
    const delayMs = RESTART_DELAY_MS * 2 ** this.#restartCount
    this.#restartCount++
    this.#log(`Restarting in ${delayMs}ms (attempt ${this.#restartCount}/${MAX_RESTARTS})`)
    this.#restart = setTimeout(() => {
      this.start().catch((error) => this.#log(`Restart failed: ${error.message}`))
    }, delayMs)
  }

  #log(message: string): void {
    const { name, log } = this.#dependencies
    log(`[${name.toLowerCase().replaceAll(' ', '-')}] ${message}`)
  }
}
