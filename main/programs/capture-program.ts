/**
 * Runs a program within limits of time and output, and keeps the beginning of what it prints. What it leaves running, such
 * as a server, goes on and may go on printing; `runProgram` cuts that off.
 */
import { existsSync } from 'node:fs'
import type { Socket } from 'node:net'
import { errorMessage } from '../../window-bridge/result.ts'
import { stopProcessGroup } from './run-program.ts'
import { spawnWithApp } from './spawn-with-app.ts'

const MAX_OUTPUT_BYTES = 1_048_576
const LAST_OUTPUT_TIMEOUT_MS = 300
const STOPPED = 'The program was stopped'

export type CaptureOptions = {
  folder?: string
  environment: NodeJS.ProcessEnv
  timeoutMs: number
  /** 1 MB when left out. */
  maxOutputBytes?: number
  /** Stops the program early. */
  signal?: AbortSignal
  /** Stops the program as soon as it has printed what the caller needs. */
  isEnough?: (output: string) => boolean
}

export type CapturedRun = {
  output: string
  errors: string
  /** null when the program did not come to an end of its own; `failure` then says why. */
  exitCode: number | null
  failure?: string
}

export async function captureProgram(program: string, args: string[], options: CaptureOptions): Promise<CapturedRun> {
  const { folder, environment, timeoutMs, maxOutputBytes = MAX_OUTPUT_BYTES, signal, isEnough } = options
  if (signal?.aborted) return notStarted(STOPPED)
  return new Promise<CapturedRun>((resolve) => {
    const child = spawnWithApp(program, args, { cwd: folder, env: environment, stdio: ['ignore', 'pipe', 'pipe'] })
    let failure: string | undefined
    const stop = (reason: string) => {
      failure ??= reason
      stopProcessGroup(child)
    }
    const timeout = setTimeout(
      () => stop(`The program was stopped at its time limit of ${timeoutMs / 1000} s`),
      timeoutMs,
    )
    const onAbort = () => stop(STOPPED)
    signal?.addEventListener('abort', onAbort)
    const endWatch = () => {
      clearTimeout(timeout)
      signal?.removeEventListener('abort', onAbort)
    }

    child.once('error', (error) => {
      endWatch()
      resolve(notStarted(folder && !existsSync(folder) ? `There is no folder ${folder}` : error.message))
    })
    if (!child.pid) return // where too many files are open, it has no output either
    const onTooMuch = () => stop(`The program printed more than ${inWords(maxOutputBytes)} and was stopped`)
    const errors = keepStart(child.stderr as Socket, maxOutputBytes, onTooMuch)
    const output = keepStart(child.stdout as Socket, maxOutputBytes, onTooMuch, (text) => {
      if (isEnough?.(text)) stop('The program has printed enough')
    })
    child.once('exit', (code, endedBy) => {
      endWatch()
      if (endedBy) failure ??= `The program was ended by ${endedBy}`
      const finish = () => resolve({ output: output(), errors: errors(), exitCode: failure ? null : code, failure })
      const giveUp = setTimeout(finish, LAST_OUTPUT_TIMEOUT_MS) // what it has left running holds the output open
      child.once('close', () => {
        clearTimeout(giveUp)
        finish()
      })
    })
  }).catch((error) => notStarted(errorMessage(error)))
}

function notStarted(failure: string): CapturedRun {
  return { output: '', errors: '', exitCode: null, failure }
}

/** Reads on when it has enough, since a program stands still when nobody takes what it prints. */
function keepStart(
  stream: Socket,
  maxBytes: number,
  onTooMuch: () => void,
  onText?: (text: string) => void,
): () => string {
  let text = ''
  let bytes = 0
  stream.unref()
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    if (bytes > maxBytes) return
    bytes += Buffer.byteLength(chunk)
    text += chunk
    onText?.(text)
    if (bytes > maxBytes) onTooMuch()
  })
  return () => text
}

function inWords(bytes: number): string {
  return bytes < MAX_OUTPUT_BYTES ? `${Math.round(bytes / 1024)} KB` : `${Math.round(bytes / MAX_OUTPUT_BYTES)} MB`
}
