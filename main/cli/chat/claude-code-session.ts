/**
 * One conversation with Claude Code. Its process lives on between two messages, of which it takes one at a time. Whatever comes of
 * a message that was taken, the tab hears of its end.
 */
import type { EventOfType, NormalizedEvent } from '../../../window-bridge/chat.ts'
import { humanizeCliError } from '../cli-errors.ts'
import { claudeApproval, claudeControl, claudeMessage, claudeRefusal } from '../output/claude-input.ts'
import type { ClaudeTranslator } from '../output/claude-translator.ts'
import type { CliEnd, CliProcess, CliReaders } from '../processes/cli-process.ts'

/** Asked for the user's agents, it would list and write to other sessions of Claude Code, and its schedules end with the session. */
export const OWN_AGENT_TOOLS = ['ListAgents', 'SendMessage', 'CronCreate']

/** Claude Code asks for what it may not do, and shows its answer while it writes. */
export function claudeStreamArguments(disallowedTools: string[]): string[] {
  return [
    ...['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose', '--no-chrome'],
    // No page can answer `AskUserQuestion`.
    ...['--disallowed-tools', [...disallowedTools, 'AskUserQuestion'].join(' ')],
    ...['--include-partial-messages', '--permission-prompt-tool', 'stdio'],
  ]
}

const REFUSED = 'The user does not allow this.'
const PLAN_IN_REVIEW = 'The user is looking at the plan. Wait for what they say about it.'

type Options = {
  startProcess: (readers: CliReaders) => CliProcess
  createTranslator: () => ClaudeTranslator
  /** Nothing more comes once the session was destroyed. */
  onEvent: (event: NormalizedEvent) => void
  onErrorLine: (line: string) => void
  /** What there is to say about the end of the process. */
  describeEnd: (end: CliEnd, state: { isAtWork: boolean; hasReported: boolean }) => NormalizedEvent[]
}

export class ClaudeCodeSession {
  readonly #options: Options
  /** What Claude Code wants to do and may not yet, by the question's id. */
  readonly #questions = new Map<string, EventOfType<'permission_request'>>()
  #process: CliProcess | undefined
  #sessionId: string | null = null
  #isDestroyed = false
  /** Stands for the message that is being answered. */
  #message: symbol | null = null
  /** When a command in the background has ended, Claude Code goes on without a message. */
  #goesOn = false
  #translator: ClaudeTranslator | undefined

  constructor(options: Options) {
    this.#options = options
  }

  /** By which Claude Code knows it. */
  get conversation(): string | null {
    return this.#sessionId
  }

  get isAlive(): boolean {
    return !this.#isDestroyed && this.#process !== undefined && this.#process.isRunning
  }

  get isAnswering(): boolean {
    return this.#message !== null
  }

  /** Also by itself. */
  get isAtWork(): boolean {
    return this.isAnswering || this.#goesOn
  }

  /** Nothing would be cut off if it ended now, also no command in the background. */
  get mayEnd(): boolean {
    return !this.isAtWork && !(this.isAlive && this.#translator?.hasBackgroundTasks)
  }

  /** They wait for the user's answer. */
  get questions(): EventOfType<'permission_request'>[] {
    return [...this.#questions.values()]
  }

  /** Takes messages at once. Answers why the program could not be started. */
  async start(): Promise<string | undefined> {
    if (this.#isDestroyed || this.isAlive) return undefined
    const translator = this.#options.createTranslator()
    this.#translator = translator
    let hasReported = false
    const report = (events: NormalizedEvent[]) => {
      hasReported ||= events.length > 0
      this.#sessionId = translator.sessionId ?? this.#sessionId
      for (const event of events) this.#report(event)
    }
    const process = this.#options.startProcess({
      onLine: (line) => report(translator.translate(line)),
      onErrorLine: (line) => this.#isDestroyed || this.#options.onErrorLine(line),
    })
    this.#process = process
    process.ended.then((end) => {
      if (this.#process !== process) return
      report(translator.end())
      const { isAtWork } = this
      for (const event of this.#options.describeEnd(end, { isAtWork, hasReported })) this.#report(event)
    })
    return process.isRunning ? undefined : (await process.ended).startFailure
  }

  /** False, and nothing has happened, while another message is being answered. */
  send(text: string | Promise<string>): boolean {
    if (this.#isDestroyed || this.#message) return false
    const message = Symbol()
    this.#message = message
    this.start()
    Promise.resolve(text).then((line) => {
      if (this.#message !== message || this.#process?.write(claudeMessage(line, this.#sessionId))) return
      if (this.isAlive) this.#report({ type: 'error', message: 'Claude session has no live stdin', isError: true })
    })
    return true
  }

  /** Whether the answer has reached Claude Code. */
  answerQuestion(questionId: string, isAllowed: boolean): boolean {
    const question = this.#questions.get(questionId)
    if (!question || !this.isAlive) return false
    this.#questions.delete(questionId)
    return this.#process!.write(
      isAllowed ? claudeApproval(questionId, question.toolInput) : claudeRefusal(questionId, REFUSED),
    )
  }

  setModel(model: string): void {
    this.#process?.write(claudeControl({ subtype: 'set_model', model }))
  }

  setPermissionMode(mode: string): void {
    this.#process?.write(claudeControl({ subtype: 'set_permission_mode', mode }))
  }

  destroy(): void {
    this.#isDestroyed = true
    this.#message = null
    this.#process?.stop()
  }

  #report(event: NormalizedEvent) {
    if (this.#isDestroyed) return
    if (event.type === 'permission_request') this.#questions.set(event.questionId, event)
    // The refusal ends the turn, so that the user can talk about the plan.
    if (event.type === 'plan_proposed') {
      this.#process?.write(claudeRefusal(event.plan.id, PLAN_IN_REVIEW, { interrupt: true }))
    }
    if (event.type === 'session_init') this.#goesOn = true
    if (event.type === 'task_complete' || event.type === 'error' || event.type === 'session_dead') {
      this.#goesOn = false
      this.#message = null
      this.#questions.clear()
    }
    this.#options.onEvent(event)
  }
}

/** For a tab that waits for an answer. It leaves out what names the program, and the reason would be gone. */
export function cutOff({ errorText }: CliEnd): NormalizedEvent {
  return { type: 'error', message: humanizeCliError(errorText, 'Claude').message, isError: true }
}
