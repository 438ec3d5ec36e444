import { type ChildProcess, execFile } from 'node:child_process'
import { basename } from 'node:path'
import { errorMessage } from '../../window-bridge/result.ts'
import { closeOutputAfterExit, spawnWithApp } from './spawn-with-app.ts'

const KEPT_CHARACTERS = 200_000
const FORCE_AFTER_MS = 3_000
/** What a shell answers for a program that is not there, or is none. */
const NOT_STARTED_CODES = [126, 127]

type Options = {
  environment: NodeJS.ProcessEnv
  timeoutMs: number
  /** Ends the program early, for instance at quit. */
  signal?: AbortSignal
}

/** `output` is the end of what the program printed, also when it failed. */
export type ProgramResult =
  | { ok: true; output: string }
  | { ok: false; reason: 'not-started' | 'timed-out' | 'failed'; error: string; output: string }

/**
 * Runs a program to its end, without input. The program and all that it starts are one process group, so neither a time-out
 * nor a crash of the app leaves anything of it behind.
 */
export async function runProgram(program: string, args: string[], options: Options): Promise<ProgramResult> {
  const { environment, timeoutMs, signal } = options
  const name = basename(program)
  if (signal?.aborted) return notStarted(`${name} was stopped`)

  return new Promise<ProgramResult>((resolve) => {
    const child = spawnWithApp(program, args, { env: environment, stdio: ['ignore', 'pipe', 'pipe'] })
    let stopReason = ''
    let timedOut = false
    const stop = (reason: string) => {
      stopReason ||= reason
      stopProcessGroup(child)
    }
    const timeout = setTimeout(() => {
      timedOut = true
      stop(`${name} did not end within ${inWords(timeoutMs)}`)
    }, timeoutMs)
    const onAbort = () => stop(`${name} was stopped`)
    signal?.addEventListener('abort', onAbort)
    const finish = (result: ProgramResult) => {
      clearTimeout(timeout)
      signal?.removeEventListener('abort', onAbort)
      resolve(result)
    }

    child.once('error', (error) => finish(notStarted(error.message)))
    if (!child.pid) return // where too many files are open, it has no output either
    const [output, errors] = [keepEnd(child.stdout!), keepEnd(child.stderr!)]
    closeOutputAfterExit(child)
    child.once('close', (code) => {
      if (code === 0 && !stopReason) return finish({ ok: true, output: output() })
      const error = stopReason || errors().trim() || `${name} failed with code ${code}`
      const isMissing = !stopReason && NOT_STARTED_CODES.includes(code!)
      finish({
        ok: false,
        reason: timedOut ? 'timed-out' : isMissing ? 'not-started' : 'failed',
        error,
        output: output(),
      })
    })
  }).catch((error) => notStarted(errorMessage(error)))
}

function notStarted(error: string): ProgramResult {
  return { ok: false, reason: 'not-started', error, output: '' }
}

/** Asks first, so that an installer can undo its half-done work. */
export function stopProcessGroup(child: ChildProcess) {
  if (!child.pid || child.exitCode !== null || child.signalCode !== null) return // the id may belong to another program
  if (process.platform === 'win32') return void execFile('taskkill', ['/pid', `${child.pid}`, '/t', '/f'])
  const group = -child.pid
  signalGroup(group, 'SIGTERM')
  signalGroup(group, 'SIGHUP') // an interactive shell ignores the first
  const force = () => signalGroup(group, 'SIGKILL')
  const timer = setTimeout(force, FORCE_AFTER_MS).unref()
  child.once('exit', () => {
    clearTimeout(timer)
    force()
  })
}

function signalGroup(group: number, signal: NodeJS.Signals) {
  try {
    process.kill(group, signal)
  } catch {
    // Nobody is left in it.
  }
}

function keepEnd(stream: NodeJS.ReadableStream): () => string {
  let text = ''
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    text = (text + chunk).slice(-KEPT_CHARACTERS)
  })
  return () => text
}

function inWords(milliseconds: number): string {
  const seconds = Math.round(milliseconds / 1000)
  return seconds < 120 ? `${seconds} seconds` : `${Math.round(seconds / 60)} minutes`
}
