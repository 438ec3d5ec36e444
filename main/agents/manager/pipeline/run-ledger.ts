/** The history of an agent's runs, a line for each that has ended. It only grows. */
import { existsSync, readFileSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { type ExternalContext, isExternalContext } from '../../../engine/index.ts'
import { appendLine } from '../../../files/append-line.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { parseJson } from '../../../parse-json.ts'
import type { RunJob } from '../queue/run-job.ts'

const PREVIEW_LENGTH = 240
const LINE_BREAK = 0x0a
const DEFAULT_LIMIT = 50

export type RunLedgerEntry = Pick<
  RunJob,
  'source' | 'enqueuedAt' | 'startedAt' | 'attemptCount' | 'dedupeKey' | 'metadata'
> & {
  runId: string
  agentId: string
  status: 'completed' | 'failed' | 'blocked'
  finishedAt: number
  taskPreview: string
  outputPreview?: string
  /** Why it failed or was blocked. */
  error?: string
  externalContext?: ExternalContext
}

export type RunEnd = {
  status: RunLedgerEntry['status']
  finishedAt: number
  output?: string | undefined
  error?: string | undefined
  externalContext?: ExternalContext | undefined
}

export class RunLedger {
  readonly #agentDir: string
  readonly #log: (message: string) => void

  constructor(agentDir: string, log: (message: string) => void) {
    this.#agentDir = agentDir
    this.#log = log
  }

  /** A run stays what it is when its line can't be written. */
  append(agentId: string, job: RunJob, end: RunEnd): void {
    if (!existsSync(this.#agentDir)) return
    try {
      removeUnfinishedLine(this.#path)
      appendLine(this.#path, JSON.stringify(createEntry(agentId, job, end)))
    } catch (error) {
      this.#log(`[run-ledger] ${this.#path} was not written: ${errorMessage(error)}`)
    }
  }

  /** The newest, the oldest of them first. None when one of them is damaged. */
  list(limit = DEFAULT_LIMIT): RunLedgerEntry[] {
    const entries: RunLedgerEntry[] = []
    try {
      for (const line of limit > 0 ? readLinesFromEnd(this.#path) : []) {
        if (!line.trim()) continue
        const entry = parseJson(line)
        if (!isRecord(entry)) return []
        entries.push(entry as RunLedgerEntry)
        if (entries.length >= limit) break
      }
    } catch {
      return [] // it has not run yet
    }
    return entries.reverse()
  }

  get #path(): string {
    return join(this.#agentDir, 'run-ledger.jsonl')
  }
}

function createEntry(agentId: string, job: RunJob, end: RunEnd): RunLedgerEntry {
  const { metadata } = job
  const externalContext = [end.externalContext, metadata?.externalContext].find(isExternalContext)
  const preview = (text: string | undefined) => text?.slice(0, PREVIEW_LENGTH)
  const entry = {
    runId: job.id,
    agentId,
    source: job.source,
    status: end.status,
    enqueuedAt: job.enqueuedAt,
    startedAt: job.startedAt,
    finishedAt: end.finishedAt,
    attemptCount: job.attemptCount,
    dedupeKey: job.dedupeKey,
    taskPreview: job.task.slice(0, PREVIEW_LENGTH),
    outputPreview: preview(end.output),
    error: preview(end.error),
    metadata,
    externalContext,
  }
  return entry as RunLedgerEntry // what is undefined is not written
}

/** A crash has cut it off, and with it the whole list would read as empty. */
function removeUnfinishedLine(path: string): void {
  if (!existsSync(path)) return
  const [last = ''] = readLinesFromEnd(path)
  if (last && !parseJson(last)) truncateSync(path, readFileSync(path).lastIndexOf(LINE_BREAK) + 1)
}
