/**
 * One run of a coding CLI: lines in, lines out. It ends with the app, whatever ends the app. Nothing here throws: a program that
 * could not be started has ended, and says why.
 */
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { Socket } from 'node:net'
import { StringDecoder } from 'node:string_decoder'
import { errorMessage } from '../../../window-bridge/result.ts'
import { ByteLines } from '../../byte-lines.ts'
import { closeOutputAfterExit, endWithGuard, spawnWithApp } from '../../programs/spawn-with-app.ts'
import { EndOfText } from './end-of-text.ts'

/** A line may hold pictures. One beyond this is left out, or it would fill the memory. */
const MAX_LINE_BYTES = 64 * 1024 * 1024
const KEPT_ERROR_CHARACTERS = 100_000
/** What a shell answers for a program that is not there, or is none. */
const NOT_STARTED_CODES = [126, 127]

export type CliCommand = {
  /** A path, as `LocalPrograms` finds it. */
  program: string
  args: string[]
  folder: string
  environment: NodeJS.ProcessEnv
}

export type CliReaders = {
  /** A line of the output, without its end; the last one may have none. */
  onLine(line: string): void
  onErrorLine?(line: string): void
  /** Everything as it comes, for those who show it. */
  onOutput?(stream: 'stdout' | 'stderr', text: string): void
}

export type CliEnd = {
  /** null when a signal has ended it, or when it was not started. */
  exitCode: number | null
  signal: NodeJS.Signals | null
  /** Why it could not be started. */
  startFailure?: string
  /** The end of what it printed as errors. */
  errorText: string
}

export class CliProcess {
  /** Comes after the last line. */
  readonly ended: Promise<CliEnd>
  readonly pid: number | undefined
  readonly #child: ChildProcess | undefined
  #hasEnded = false
  #isStopped = false

  constructor({ program, args, folder, environment }: CliCommand, readers: CliReaders) {
    let startFailure: string | undefined
    try {
      // What a tool has printed may stand in a prompt, and no argument can hold a zero byte.
      const sendable = args.map((argument) => argument.replaceAll('\0', ''))
      this.#child = spawnWithApp(program, sendable, {
        leadsGroups: true,
        cwd: folder,
        env: environment,
        stdio: ['pipe', 'pipe', 'pipe'],
      })
      this.pid = this.#child.pid
    } catch (error) {
      startFailure = errorMessage(error) // for instance an argument that is too long
    }
    this.ended = this.#watch(readers, folder, startFailure).finally(() => {
      this.#hasEnded = true
    })
  }

  get isRunning(): boolean {
    return !this.#hasEnded && this.#child?.pid !== undefined && !hasExited(this.#child)
  }

  /** Whether the program can still read it. */
  write(text: string): boolean {
    const input = this.#child?.stdin
    if (!this.isRunning || !input?.writable) return false
    input.write(text)
    return true
  }

  endInput(): void {
    this.#child?.stdin?.end()
  }

  /** Asks the program to end, with all that it has started, and ends it after three seconds. */
  stop(): void {
    if (!this.#child || !this.isRunning) return
    this.#isStopped = true
    this.endInput()
    endWithGuard(this.#child)
  }

  async #watch(readers: CliReaders, folder: string, startFailure: string | undefined): Promise<CliEnd> {
    const child = this.#child
    if (!child) return notStarted(startFailure!)
    child.stdin?.on('error', () => {}) // it may end without reading all
    const failure = new Promise<string>((resolve) => child.once('error', (error) => resolve(error.message)))
    if (!child.pid) {
      const reason = await failure
      return notStarted(existsSync(folder) ? reason : `There is no folder ${folder}`)
    }

    const errors = new EndOfText(KEPT_ERROR_CHARACTERS)
    let hasPrinted = false
    const restOfOutput = readLines(child.stdout as Socket, 'stdout', readers, (line) => {
      hasPrinted = true
      readers.onLine(line)
    })
    const restOfErrors = readLines(child.stderr as Socket, 'stderr', readers, (line) => {
      errors.add(`${line}\n`)
      readers.onErrorLine?.(line)
    })
    closeOutputAfterExit(child)
    const [exitCode, signal] = await new Promise<[number | null, NodeJS.Signals | null]>((resolve) =>
      child.once('close', (...end) => resolve(end)),
    )
    if (!this.#isStopped) restOfOutput() // what was cut off says nothing, and may be long enough to hold up the app
    restOfErrors()
    const errorText = errors.text
    const isMissing = !hasPrinted && NOT_STARTED_CODES.includes(exitCode!)
    return isMissing ? notStarted(errorText.trim() || `code ${exitCode}`) : { exitCode, signal, errorText }
  }
}

function hasExited({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode !== null || signalCode !== null
}

function notStarted(startFailure: string): CliEnd {
  return { exitCode: null, signal: null, startFailure, errorText: startFailure }
}

/** Answers what hands over the last line when the stream has ended. */
function readLines(
  stream: Socket,
  name: 'stdout' | 'stderr',
  { onOutput }: CliReaders,
  onLine: (line: string) => void,
): () => void {
  const decoder = new StringDecoder('utf8')
  let lines: ByteLines | null = new ByteLines()
  stream.on('data', (bytes: Buffer) => {
    onOutput?.(name, decoder.write(bytes))
    const lineEnd = bytes.indexOf('\n')
    if (!lines && lineEnd === -1) return
    const known = lines ? bytes : bytes.subarray(lineEnd + 1)
    lines ??= new ByteLines()
    for (const line of lines.add(known)) onLine(line)
    if (lines.unfinishedLength > MAX_LINE_BYTES) lines = null
  })
  return () => {
    const rest = lines?.takeRest()
    if (rest) onLine(rest)
  }
}
