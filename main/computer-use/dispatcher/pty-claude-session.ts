/**
 * Claude Code in a terminal, to which tasks are typed as its user would: only so does it use the desktop. It keeps what was said
 * from one task to the next.
 */
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import {
  cleanPtyScreenText,
  findResponse,
  hasInputField,
  hasTakenTask,
  isAskingUser,
  isWaitingForTask,
  isWorking,
  toOneLine,
} from './claude-screen.ts'
import { PermissionMenuHandler, type PermissionMenuOptions } from './permission-menu-handler.ts'
import { preTrustClaudeProject } from './pre-trust-claude-project.ts'
import { TerminalProgram } from './terminal-program.ts'

const ARGUMENTS = ['--dangerously-skip-permissions']
const STARTUP_TIMEOUT_MS = 60_000
const STARTUP_SETTLE_MS = 1_500
const TYPING_DELAY_MS = 30
const IDLE_TIMEOUT_MS = 15_000
const PROMPT_CONFIRMATION_MS = 300
const LOOK_INTERVAL_MS = 100
const KILL_GRACE_MS = 3_000
const MAX_RAW_OUTPUT = 51_200
const MAX_SHORT_ANSWER = 4_096
const LOGGED_LENGTH = 80
const ERROR_LENGTH = 200

const CAPTURE_FAILURE = /SWIFT TASK CONTINUATION MISUSE:\s*captureScreenWithExclusion/i
const CAPTURE_FAILURE_MESSAGE =
  'Claude Code computer-use screenshot capture failed: Swift continuation leak in captureScreenWithExclusion. This is inside Claude Code built-in computer-use, not Tarvio routing.'

const CONTROL_C = '\x03'
/** What ends it, and how long each is given. */
const FAREWELL: [keys: string, pauseMs: number][] = [
  [CONTROL_C, 200],
  [CONTROL_C, 800],
  ['/exit\r', 1_000],
]

export type SessionState = 'idle' | 'starting' | 'ready' | 'running' | 'crashed' | 'shutdown'

export type PtyTaskResult = {
  success: boolean
  isTimedOut: boolean
  /** Also of a task that failed: what was answered by then. */
  finalText: string
  rawOutput: string
  errors: string[]
}

/** Without an error it was a good one. */
type Ending = { error?: string; isTimedOut?: true }
type ShortAnswer = { task: string; ending: Ending; finalText: string; response: string }

type Dependencies = {
  claudeBinary: string
  environment: NodeJS.ProcessEnv
  homeFolder: string
  /** Where short answers are kept for those who look for a fault. */
  temporaryFolder: string
  /** Asked at each start. */
  locateFolder: () => string
  onPermissionEvent: PermissionMenuOptions['onEvent']
  log: (message: string) => void
}

export class PtyClaudeSession {
  readonly #dependencies: Dependencies
  #state: SessionState = 'idle'
  /** Absent as soon as it is to end. */
  #program: TerminalProgram | undefined
  #shuttingDown: Promise<void> | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  get state(): SessionState {
    return this.#state
  }

  /** Rejects when it can take no task. It may be tried again then. */
  async start(): Promise<void> {
    if (this.#state !== 'idle') throw new Error(`[pty-claude] start() called in state ${this.#state}`)
    this.#setState('starting')
    try {
      const program = this.#launch()
      this.#program = program
      await this.#waitForStartupReady(program)
      this.#watchMenus(program)
    } catch (error) {
      await this.shutdown()
      throw error
    }
    this.#setState('ready')
    this.#log('session is ready')
  }

  /** Never rejects. Ends at once when the program does, or when it is shut down. */
  async runTask(task: string, { timeoutMs }: { timeoutMs: number }): Promise<PtyTaskResult> {
    const program = this.#program
    if (this.#state !== 'ready' || !program) {
      const errors = [`Cannot run task in state ${this.#state}`]
      return { success: false, isTimedOut: false, finalText: '', rawOutput: '', errors }
    }
    this.#setState('running')
    this.#log(`running task: ${task.slice(0, LOGGED_LENGTH)}…`)
    const text = toTypedText(task)
    const ending = await this.#carryOut(program, text, timeoutMs)

    const response = findResponse(program.screen.allLines, text).join('\n')
    const finalText = cleanPtyScreenText(response)
    if (finalText.length < MAX_SHORT_ANSWER) this.#noteShortAnswer({ task, ending, finalText, response })
    if (this.state === 'running') this.#setState('ready')
    else this.#log(`task ended while state=${this.state}; leaving session non-ready`)
    this.#log(`task complete, finalText length=${finalText.length}`)
    return {
      success: !ending.error,
      isTimedOut: ending.isTimedOut ?? false,
      finalText,
      rawOutput: response.slice(-MAX_RAW_OUTPUT),
      errors: ending.error ? [ending.error] : [],
    }
  }

  /** Resolves when the program has ended. */
  shutdown(): Promise<void> {
    this.#shuttingDown ??= this.#end().finally(() => {
      this.#shuttingDown = undefined
    })
    return this.#shuttingDown
  }

  // ---- start and end

  #launch(): TerminalProgram {
    const { claudeBinary, environment, homeFolder, locateFolder } = this.#dependencies
    mkdirSync(locateFolder(), { recursive: true })
    const folder = realpathSync(locateFolder()) // the name by which the program knows it
    preTrustClaudeProject(homeFolder, folder)
    this.#log(`~/.claude.json prepared for cwd=${folder}`)
    this.#log(`spawning ${claudeBinary} ${ARGUMENTS.join(' ')} in ${folder}`)
    const program = new TerminalProgram({ program: claudeBinary, args: ARGUMENTS, folder, environment })
    void program.exited.then((code) => {
      if (this.#program !== program) return
      this.#log(`process exited with code ${code} in state ${this.#state}`)
      this.#setState('crashed')
    })
    return program
  }

  async #waitForStartupReady(program: TerminalProgram): Promise<void> {
    const deadline = Date.now() + STARTUP_TIMEOUT_MS
    let readableSince: number | undefined
    while (Date.now() < deadline) {
      await wait(LOOK_INTERVAL_MS)
      this.#throwIfEnded(program)
      const lines = program.screen.visibleLines
      const isAsking = isAskingUser(lines)
      if (!isAsking && !hasInputField(lines)) {
        readableSince = undefined
        continue
      }
      readableSince ??= Date.now()
      if (Date.now() - readableSince < STARTUP_SETTLE_MS) continue
      if (!isAsking) return
      throw new Error(
        `Claude Code asks its user something first. Start it once in a terminal with "claude ${ARGUMENTS.join(' ')}" and answer: ${toOneLine(lines)}`,
      )
    }
    const tail = toOneLine(program.screen.visibleLines).slice(-ERROR_LENGTH)
    throw new Error(`[pty-claude] timed out waiting for startup signal. Buffer tail: ${tail}`)
  }

  /** For as long as the program lives. */
  #watchMenus(program: TerminalProgram) {
    const menus = new PermissionMenuHandler({
      writeKeys: (keys) => program.write(keys),
      onEvent: this.#dependencies.onPermissionEvent,
    })
    program.screen.onDrawn(() => {
      if (this.#program === program) menus.onScreen(program.screen.visibleLines.join('\n'))
    })
    void program.exited.then(() => menus.close())
  }

  async #end(): Promise<void> {
    const program = this.#program
    if (!program) {
      if (this.#state !== 'idle') this.#setState('idle') // it could not even begin
      return
    }
    this.#program = undefined
    this.#log('shutting down…')
    this.#setState('shutdown')
    const endsWithin = (timeoutMs: number) => {
      const timer = new AbortController()
      const timeIsUp = wait(timeoutMs, undefined, { signal: timer.signal }).catch(() => {})
      return Promise.race([program.exited, timeIsUp]).finally(() => timer.abort())
    }
    for (const [keys, pauseMs] of FAREWELL) {
      program.write(keys)
      await endsWithin(pauseMs)
    }
    program.signal('SIGTERM')
    await endsWithin(KILL_GRACE_MS)
    program.signal('SIGKILL')
    await program.exited
    this.#setState('idle')
    this.#log('shutdown complete')
  }

  // ---- a task

  async #carryOut(program: TerminalProgram, text: string, timeoutMs: number): Promise<Ending> {
    const { screen } = program
    const captures = new CaptureFailures()
    const unwatch = screen.onDrawn((output) => captures.read(output))
    try {
      await this.#type(program, `${text}\r`)
      const sentAt = Date.now()
      let hasBegun = false
      while (Date.now() - sentAt < timeoutMs) {
        await wait(LOOK_INTERVAL_MS)
        this.#throwIfEnded(program)
        if (captures.hasFailed) throw new Error(CAPTURE_FAILURE_MESSAGE)
        const lines = screen.visibleLines
        hasBegun ||= isWorking(lines) || hasTakenTask(lines, text)
        const quietMs = Date.now() - Math.max(screen.changedAt, sentAt)
        const isWaiting = isWaitingForTask(lines)
        if (quietMs >= PROMPT_CONFIRMATION_MS && isWaiting && hasBegun) return {}
        if (quietMs < IDLE_TIMEOUT_MS || isWorking(lines) || isAskingUser(lines)) continue
        if (isWaiting) throw new Error('Claude Code did not take the task')
        this.#log('idle timeout — declaring task done')
        return {}
      }
      this.#log('task timed out')
      return { error: `Task timed out after ${timeoutMs}ms`, isTimedOut: true }
    } catch (error) {
      return { error: errorMessage(error) }
    } finally {
      unwatch()
    }
  }

  async #type(program: TerminalProgram, text: string): Promise<void> {
    for (const { segment } of new Intl.Segmenter().segment(text)) {
      this.#throwIfEnded(program)
      program.write(segment)
      await wait(TYPING_DELAY_MS)
    }
  }

  #throwIfEnded(program: TerminalProgram) {
    if (this.#program !== program) throw new Error('The session was shut down')
    if (program.exitCode === null) return
    const said = toOneLine(program.screen.visibleLines).slice(-ERROR_LENGTH)
    throw new Error(`Claude Code exited with code ${program.exitCode}. Its last words: ${said}`)
  }

  #noteShortAnswer({ task, ending, finalText, response }: ShortAnswer) {
    const path = join(this.#dependencies.temporaryFolder, `tarvio-cu-empty-${Date.now()}.log`)
    const { error, isTimedOut = false } = ending
    const parts = [
      `=== task ===\n${task}\n`,
      `=== timedOut: ${isTimedOut} errors: ${JSON.stringify(error ? [error] : [])} ===`,
      `=== finalText (len=${finalText.length}) ===\n${finalText}\n`,
      `=== full responseChunk (len=${response.length}) ===\n${response}`,
    ]
    try {
      writeFileSync(path, parts.join('\n'), { mode: 0o600, flag: 'wx' }) // it is nobody else's, nor a link that waits there
      this.#log(`empty/short response — diagnostic dump at ${path}`)
    } catch (error) {
      this.#log(`diagnostic dump failed: ${errorMessage(error)}`)
    }
  }

  #setState(state: SessionState) {
    this.#log(`state: ${this.#state} → ${state}`)
    this.#state = state
  }

  #log(message: string) {
    this.#dependencies.log(`[pty-claude] ${message}`)
  }
}

/** The program's own screenshots can fail for good; it only tells so between its lines. */
class CaptureFailures {
  hasFailed = false
  #recent = ''

  read(output: string) {
    const text = this.#recent + output
    this.hasFailed ||= CAPTURE_FAILURE.test(text)
    this.#recent = text.slice(-ERROR_LENGTH)
  }
}

/** A Return would send the first line alone, and some first characters mean a command to the program itself. */
function toTypedText(task: string): string {
  const text = task
    .replace(/\r\n?/g, '\n')
    .replaceAll('\t', ' ')
    .replace(/[^\P{Cc}\n]/gu, '')
    .trim()
  const whole = /^[!/#?]/.test(text) ? `Task: ${text}` : text
  return whole.endsWith('\\') ? `${whole} ` : whole // a Return would take its place
}
