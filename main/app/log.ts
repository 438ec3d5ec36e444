import { appendFileSync } from 'node:fs'
import { appendFile } from 'node:fs/promises'
import { join } from 'node:path'
import { cutText } from '../cut-text.ts'
import { redactMemorySecrets } from '../redact-secrets.ts'

/** Appends a line to the app's log file; never fails. Main-process components each use a tag of their own. */
export type Log = (tag: string, message: string) => void

const LOG_FLUSH_INTERVAL_MS = 500
const LOG_FLUSH_LINES = 64
/** Programs may print whole pictures as errors, and to look for keys in them would hold the app up. */
const MAX_MESSAGE_LENGTH = 50_000
/** It tells what was said and done, and other users of the computer can look into most home folders. */
const PRIVATE = { mode: 0o600 }

/** For the error console, not for the file. */
export function logError(tag: string, error: unknown): void {
  console.error(`[${tag}]`, error)
}

export function debugLogPath(homeFolder: string): string {
  return join(homeFolder, '.tarvio-debug.log')
}

/**
 * The debug log in the user's home folder, shared by every account and run mode. Lines are written in batches, so that
 * logging never waits for the disk; `flushLogSync` saves the rest when the process ends.
 */
export class LogWriter {
  readonly path: string
  #bufferedLines: string[] = []
  #flushTimer: NodeJS.Timeout | undefined
  /** Batches on their way to the file, by their number. */
  readonly #pendingLogWrites = new Map<number, string>()
  #lastWriteNumber = 0
  #lastAppend = Promise.resolve()

  constructor(homeFolder: string) {
    this.path = debugLogPath(homeFolder)
  }

  /** Keys stand in what users write, in the arguments of tools, in addresses and in the errors of services. */
  readonly log: Log = (tag, message) => {
    const text = redactMemorySecrets(cutText(String(message), MAX_MESSAGE_LENGTH)) // an error may hold anything as its message
    this.#bufferedLines.push(`[${new Date().toISOString()}] [${tag}] ${text}\n`)
    if (this.#bufferedLines.length >= LOG_FLUSH_LINES) this.#flush()
    else this.#flushTimer ??= setTimeout(() => this.#flush(), LOG_FLUSH_INTERVAL_MS).unref()
  }

  /** A batch that is being appended at this moment is written again: better a line twice than a line lost. */
  flushLogSync(): void {
    const text = [...this.#pendingLogWrites.values(), ...this.#takeBufferedLines()].join('')
    this.#pendingLogWrites.clear()
    if (!text) return
    try {
      appendFileSync(this.path, text, PRIVATE)
    } catch {
      // There is nowhere left to report it.
    }
  }

  #flush() {
    const writeNumber = ++this.#lastWriteNumber
    this.#pendingLogWrites.set(writeNumber, this.#takeBufferedLines().join(''))
    this.#lastAppend = this.#lastAppend.then(() => this.#append(writeNumber))
  }

  async #append(writeNumber: number) {
    const text = this.#pendingLogWrites.get(writeNumber)
    if (text === undefined) return // flushLogSync has written it meanwhile
    await appendFile(this.path, text, PRIVATE).catch(() => {})
    this.#pendingLogWrites.delete(writeNumber)
  }

  #takeBufferedLines() {
    clearTimeout(this.#flushTimer)
    this.#flushTimer = undefined
    const lines = this.#bufferedLines
    this.#bufferedLines = []
    return lines
  }
}
