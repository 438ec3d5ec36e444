/**
 * Claude Code in a terminal, to which tasks are typed as its user would: only so does it use the desktop. It keeps what was said
 * from one task to the next.
 */
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { carryOutTask, type Ending, waitForStartupReady } from './claude-dialogue.ts'
import { cleanPtyScreenText } from './claude-screen.ts'
import { PermissionMenuHandler, type PermissionMenuOptions } from './permission-menu-handler.ts'
import { preTrustClaudeProject } from './pre-trust-claude-project.ts'
import { TerminalProgram } from './terminal-program.ts'

const ARGUMENTS = ['--dangerously-skip-permissions']
/** Its user may prefer a mode in which all that has left the screen is lost, such as the beginning of a long answer. */
const CLASSIC_SCREEN = { CLAUDE_CODE_DISABLE_ALTERNATE_SCREEN: '1' }
/** A task may quote a mail. Each file that this names behind an @ would be read and sent, such as the user's keys. */
const WITHOUT_FILES = { CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1' }
const KILL_GRACE_MS = 3_000
const MAX_RAW_OUTPUT = 51_200
const MAX_SHORT_ANSWER = 4_096
const LOGGED_LENGTH = 80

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

type ShortAnswer = { task: string; ending: Ending; finalText: string; response: string }

type Dependencies = {
  /** Asked at each start: it updates itself, and the environment names the account. Throws when it is not there any more. */
  findProgram: () => { program: string; environment: NodeJS.ProcessEnv }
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
      await waitForStartupReady(program)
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
    const ending = await carryOutTask(program, task, { timeoutMs, log: (message) => this.#log(message) })

    const response = ending.response.join('\n')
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
    const { findProgram, homeFolder, locateFolder } = this.#dependencies
    const claude = findProgram()
    mkdirSync(locateFolder(), { recursive: true })
    const folder = realpathSync(locateFolder()) // the name by which the program knows it
    preTrustClaudeProject(homeFolder, folder)
    this.#log(`~/.claude.json prepared for cwd=${folder}`)
    this.#log(`spawning ${claude.program} ${ARGUMENTS.join(' ')} in ${folder}`)
    const environment = { ...claude.environment, ...CLASSIC_SCREEN, ...WITHOUT_FILES }
    const program = new TerminalProgram({ ...claude, environment, args: ARGUMENTS, folder })
    void program.exited.then((code) => {
      if (this.#program !== program) return
      this.#log(`process exited with code ${code} in state ${this.#state}`)
      this.#setState('crashed')
    })
    return program
  }

  /** For as long as the program lives. */
  #watchMenus(program: TerminalProgram) {
    const menus = new PermissionMenuHandler({
      writeKeys: (keys) => program.write(keys),
      onEvent: this.#dependencies.onPermissionEvent,
    })
    program.screen.onDrawn(() => {
      // Before it has its task it asks nothing, but an earlier answer may read like a question.
      if (this.#program === program && !program.isBeingTyped) menus.onScreen(program.screen.visibleLines.join('\n'))
    })
    void program.exited.then(() => menus.close())
  }

  async #end(): Promise<void> {
    const program = this.#program
    if (!program) {
      if (this.#state !== 'idle') this.#setState('idle') // it could not even begin
      return
    }
    program.isLeaving = true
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
