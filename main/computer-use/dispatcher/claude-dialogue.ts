/** What is typed to Claude Code, and when it has done what it was told. All this is read off its screen. */
import { setTimeout as wait } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import {
  countTasks,
  findFailure,
  findResponse,
  hasAnswered,
  hasInputField,
  hasPermissionMenu,
  isAskingUser,
  isWaitingForTask,
  isWorking,
  toOneLine,
} from './claude-screen.ts'
import type { TerminalProgram } from './terminal-program.ts'

const STARTUP_TIMEOUT_MS = 60_000
/**
 * How long an input field or a question must stay on the screen without a gap before it counts.
 */
const STARTUP_SETTLE_MS = 1_500
const TYPING_DELAY_MS = 30
/**
 * After this much silence a task that was taken counts as done, even if the screen does not
 * clearly say so.
 */
const IDLE_TIMEOUT_MS = 15_000
/**
 * The shorter silence that is enough when the screen shows both an answer and a program that
 * waits.
 */
const PROMPT_CONFIRMATION_MS = 300
const LOOK_INTERVAL_MS = 100
/**
 * Also how much earlier output `CaptureFailures` keeps, so it must stay longer than the message
 * searched for there.
 */
const ERROR_LENGTH = 200

const CAPTURE_FAILURE = /SWIFT TASK CONTINUATION MISUSE:\s*captureScreenWithExclusion/i
const CAPTURE_FAILURE_MESSAGE =
  'Claude Code computer-use screenshot capture failed: Swift continuation leak in captureScreenWithExclusion. This is inside Claude Code built-in computer-use, not Tarvio routing.'

export type Ending = {
  /** Absent after a good one. */
  error?: string
  /**
   * Set only when the time ran out, together with `error`, so that a caller can tell this from
   * other failures.
   */
  isTimedOut?: true
  /** The lines that the program has answered by then, as they stand on its screen. */
  response: string[]
}

/**
 * Looks at the screen every 100 ms and returns when the input field has stood there for 1.5 s. A
 * question that stays as long ends in an error, since typing a task into it could choose an
 * answer.
 */
export async function waitForStartupReady(program: TerminalProgram): Promise<void> {
  const deadline = Date.now() + STARTUP_TIMEOUT_MS
  let readableSince: number | undefined
  while (Date.now() < deadline) {
    await wait(LOOK_INTERVAL_MS)
    throwIfEnded(program)
    const lines = program.screen.visibleLines
    const isAsking = isAskingUser(lines)
    if (!isAsking && !hasInputField(lines)) {
      // The field was gone for a moment, so the time starts anew.
      readableSince = undefined
      continue
    }
    readableSince ??= Date.now()
    if (Date.now() - readableSince < STARTUP_SETTLE_MS) continue
    if (!isAsking) return
    throw new Error(
      `Claude Code asks its user something first. Start it once in a terminal with "claude --dangerously-skip-permissions" and answer: ${toOneLine(lines)}`,
    )
  }
  const tail = toOneLine(program.screen.visibleLines).slice(-ERROR_LENGTH)
  throw new Error(`[pty-claude] timed out waiting for startup signal. Buffer tail: ${tail}`)
}

/** Never rejects. */
export async function carryOutTask(
  program: TerminalProgram,
  task: string,
  { timeoutMs, log }: { timeoutMs: number; log: (message: string) => void },
): Promise<Ending> {
  const { screen } = program
  const captures = new CaptureFailures()
  // Listens before the first key is typed and until the `finally`, so no output of the task is
  // missed.
  const unwatch = screen.onDrawn((output) => captures.read(output))
  // Earlier tasks may still stand on the screen, so this one is known to be taken only when there
  // are more than now.
  const earlierTasks = countTasks(screen.allLines)
  let isTaken = false
  // Gives nothing until the task is taken. Before that, the last task on the screen is an earlier
  // one, and its answer would pass for the new one.
  const readResponse = () => {
    const lines = screen.allLines
    isTaken ||= countTasks(lines) > earlierTasks
    return isTaken ? findResponse(lines) : []
  }
  try {
    // Inside the `try`, so that a program that ends while it is typed to gives an ending with an
    // error too. The time limit runs only from the Return on.
    await type(program, `${toTypedText(task)}\r`)
    const sentAt = Date.now()
    while (Date.now() - sentAt < timeoutMs) {
      await wait(LOOK_INTERVAL_MS)
      throwIfEnded(program)
      if (captures.hasFailed) throw new Error(CAPTURE_FAILURE_MESSAGE)
      const lines = screen.visibleLines
      isTaken ||= isWorking(lines)
      // Counted from the later of the last change and the Return, so silence from before the task
      // does not count.
      const quietMs = Date.now() - Math.max(screen.changedAt, sentAt)
      if (quietMs < PROMPT_CONFIRMATION_MS || isWorking(lines)) continue
      const response = readResponse()
      // The normal end. A failure that the program wrote in place of an answer is reported along
      // with the lines.
      if (isWaitingForTask(lines) && hasAnswered(response)) {
        const failure = findFailure(response)
        return { response, ...(failure && { error: failure }) }
      }
      // Between 0.3 and 15 s of silence it just looks again. An open permission menu may stay
      // longer, as the user has to act, but not beyond `timeoutMs`.
      if (quietMs < IDLE_TIMEOUT_MS || hasPermissionMenu(lines)) continue
      if (isAskingUser(lines)) throw new Error(`Claude Code asks: ${toOneLine(response)}`)
      // Silence with no sign of the task: the Return had no effect, so calling it done would be
      // wrong.
      if (!isTaken) throw new Error('Claude Code did not take the task')
      log('idle timeout — declaring task done')
      return { response }
    }
    log('task timed out')
    // What was answered until then is kept.
    return { error: `Task timed out after ${timeoutMs}ms`, isTimedOut: true, response: readResponse() }
  } catch (error) {
    return { error: errorMessage(error), response: readResponse() }
  } finally {
    unwatch()
  }
}

/**
 * Writes one visible character at a time, so an emoji made of several code points is not torn
 * apart. At 30 ms each, 1,000 characters take at least 30 s. The mark on the program is taken back
 * also when it ends midway.
 */
async function type(program: TerminalProgram, text: string): Promise<void> {
  program.isBeingTyped = true
  try {
    for (const { segment } of new Intl.Segmenter().segment(text)) {
      throwIfEnded(program)
      program.write(segment)
      await wait(TYPING_DELAY_MS)
    }
  } finally {
    program.isBeingTyped = false
  }
}

function throwIfEnded(program: TerminalProgram) {
  // Comes first, so that a shutdown is not reported as an exit with some code.
  if (program.isLeaving) throw new Error('The session was shut down')
  if (program.exitCode === null) return
  const said = toOneLine(program.screen.visibleLines).slice(-ERROR_LENGTH)
  throw new Error(`Claude Code exited with code ${program.exitCode}. Its last words: ${said}`)
}

/** The program's own screenshots can fail for good; it only tells so between its lines. */
class CaptureFailures {
  hasFailed = false
  #recent = ''

  /**
   * Output comes in pieces, and the message may be split between two. So the last 200 characters
   * are put before the next piece. Once found, it stays found.
   */
  read(output: string) {
    const text = this.#recent + output
    this.hasFailed ||= CAPTURE_FAILURE.test(text)
    this.#recent = text.slice(-ERROR_LENGTH)
  }
}

/**
 * A Return would send the first line alone, and some beginnings mean a command to the program itself. After the space no menu offers
 * to complete the last word, which the Return would accept in place of sending.
 */
function toTypedText(task: string): string {
  // The order matters: line ends and tabs are replaced before the other control characters are
  // dropped, or words would run together. "a\r\nb\tc" becomes "a\nb c". Trimming comes before the
  // look at the first character.
  const text = task
    .replace(/\r\n?/g, '\n')
    .replaceAll('\t', ' ')
    .replace(/[^\P{Cc}\n]/gu, '')
    .trim()
  // "/help me" becomes "Task: /help me " and "exit" becomes "Task: exit ", while "exit the shop"
  // only gets the space, as that word counts only when alone.
  return /^(?:[!/#?:]|(?:exit|quit)$)/i.test(text) ? `Task: ${text} ` : `${text} `
}
