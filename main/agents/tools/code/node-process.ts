/** Work for agents that may never end, or end its process, gets a Node process of its own. */
import type { Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import type { Launch } from '../../../../desktop/desktop-shell.ts'
import { readWayToWeb } from '../../../../desktop/user-proxy.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { parseJson } from '../../../parse-json.ts'
import { stopProcessGroup } from '../../../programs/run-program.ts'
import { spawnWithApp } from '../../../programs/spawn-with-app.ts'

/**
 * 4 × 1024 × 1024 bytes. Output of exactly this size still passes; one byte more ends the run.
 */
const MAX_ANSWER_BYTES = 4_194_304
const KEPT_OF_ERRORS = 10_000
/** The app's environment holds the keys of the user's model services. */
const PASSED_ON = ['LANG', 'LC_ALL', 'TZ', 'SystemRoot']

export const RUN_CODE = fileURLToPath(new URL('./run-code.cjs', import.meta.url))
export const RUN_QUERY = fileURLToPath(new URL('./run-query.cjs', import.meta.url))
/** Files, programs, threads and databases are refused to code that runs with them; the web is not. */
export const SANDBOX_FLAGS = ['--permission', '--no-experimental-sqlite']

/**
 * Its `env` is laid over the few variables that `run` passes on, so it wins where a name is in
 * both.
 */
export type ScriptCommand = (script: string, args: string[], flags: string[]) => Launch

type Work = {
  script: string
  /** Of Node. */
  flags?: string[]
  /**
   * Travels as JSON through the process's input, so it can hold only what JSON can carry.
   */
  request: object
  folder: string
  timeoutMs?: number
  signal: AbortSignal
}

/**
 * A stop through the signal has no case here, since `run` rejects then.
 */
export type ProcessAnswer =
  | { end: 'answered'; message: Record<string, unknown> }
  | { end: 'timed-out' }
  /** `error` is what Node or the system says of it. */
  | { end: 'crashed'; error: string }
  | { end: 'exited'; code: number }

export class NodeProcesses {
  readonly #scriptCommand: ScriptCommand

  constructor(scriptCommand: ScriptCommand) {
    this.#scriptCommand = scriptCommand
  }

  /** Rejects when the process can't be started or was stopped. */
  run({ script, flags = [], request, folder, timeoutMs, signal }: Work): Promise<ProcessAnswer> {
    return new Promise((resolve, reject) => {
      // A signal that has already aborted sends no further event, so it has to be checked before
      // anything is started. The throw becomes a rejection of the promise.
      signal.throwIfAborted()
      const { command, args, env } = this.#scriptCommand(script, [], flags)
      const child = spawnWithApp(command, args, {
        cwd: folder,
        env: {
          ...Object.fromEntries(PASSED_ON.map((name) => [name, process.env[name]])),
          ...readWayToWeb(process.env),
          NODE_USE_ENV_PROXY: '1',
          ...env,
        },
        stdio: ['pipe', 'pipe', 'pipe'],
      })
      // The process still closes later, but a promise settles only once, so the `resolve` there
      // changes nothing. The same goes for a timeout and for too much output.
      const stop = () => {
        stopProcessGroup(child)
        reject(signal.reason)
      }
      const timeout =
        timeoutMs === undefined
          ? undefined
          : setTimeout(() => {
              stopProcessGroup(child)
              resolve({ end: 'timed-out' })
            }, timeoutMs)
      signal.addEventListener('abort', stop)
      // The signal may outlive this process. Without this, each run would leave a listener on it,
      // and a later abort would try to stop a process that is gone.
      const endWatch = () => {
        clearTimeout(timeout)
        signal.removeEventListener('abort', stop)
      }
      child.once('error', (error) => {
        endWatch()
        reject(error)
      })
      // Without a pid the start has failed, and the `error` event that follows rejects the
      // promise.
      if (!child.pid) return
      const input = child.stdin as Socket
      input.on('error', () => {}) // it has ended before it has read all
      input.end(JSON.stringify(request))
      const output = keepOutput(child.stdout as Socket, () => {
        stopProcessGroup(child)
        resolve({ end: 'crashed', error: 'It has printed more than 4 MB' })
      })
      const errors = keepEnd(child.stderr as Socket)
      // `close` comes after the output streams have ended, unlike `exit`, so the last line is
      // there. An answer counts whatever the exit code is.
      child.once('close', (code) => {
        endWatch()
        resolve(readAnswer(output()) ?? readEnd(code, errors()))
      })
    })
  }
}

export function describeEnd(answer: Exclude<ProcessAnswer, { end: 'answered' }>): string {
  if (answer.end === 'exited') return `It ended with exit code ${answer.code}`
  return answer.end === 'crashed' ? answer.error : 'It did not end in time'
}

/**
 * Code may print before it answers: of 'hi\n{"result":"2"}\n' only the last line is parsed. A bare
 * 5 there is no record and gives null.
 */
function readAnswer(output: string): ProcessAnswer | null {
  const message = parseJson(output.trimEnd().split('\n').at(-1) ?? '')
  return isRecord(message) ? { end: 'answered', message } : null
}

/**
 * Node gives a null code when a signal ended the process. A line "FATAL ERROR: out of memory"
 * gives "out of memory", even if there is a code too.
 */
function readEnd(code: number | null, errors: string): ProcessAnswer {
  const fatal = /^FATAL ERROR: (.*)/m.exec(errors)?.[1]
  if (fatal || code === null) return { end: 'crashed', error: fatal ?? 'It was ended from outside' }
  return { end: 'exited', code }
}

/**
 * Chunks are joined as bytes before decoding, since a character may be split between two of them.
 */
function keepOutput(stream: Socket, onTooMuch: () => void): () => string {
  const chunks: Buffer[] = []
  let bytes = 0
  stream.on('data', (chunk: Buffer) => {
    bytes += chunk.length
    if (bytes <= MAX_ANSWER_BYTES) chunks.push(chunk)
    else onTooMuch()
  })
  return () => Buffer.concat(chunks).toString()
}

/**
 * Keeps the end, as the text grows and is cut with each chunk. `setEncoding` holds back half a
 * character until its rest arrives.
 */
function keepEnd(stream: Socket): () => string {
  let text = ''
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    text = (text + chunk).slice(-KEPT_OF_ERRORS)
  })
  return () => text
}
