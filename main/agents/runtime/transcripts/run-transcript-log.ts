/** Everything that an agent's runs say and do, a line for each: in one file for all runs, and in one for each of them. */
import { existsSync, mkdirSync } from 'node:fs'
import { errorMessage } from '../../../../window-bridge/result.ts'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { appendLine } from '../../../files/append-line.ts'
import { readLinesFromEnd } from '../../../files/read-lines-from-end.ts'
import { parseJson } from '../../../parse-json.ts'
import { createRecordId } from '../record-id.ts'
import { classifyEventVisibility, isUserChatEvent, type RunSource, type RunVisibility } from '../run-source.ts'
import { listSessionIds, locateSession, locateSessions, locateTranscript } from './transcript-files.ts'

export type TranscriptRecord = {
  timestamp: string
  role: 'user' | 'assistant' | 'system' | 'tool'
  content: string
  /** What the assistant said on the way to its answer. */
  narrationContent?: string
  source: RunSource
  /** `user`, `channel` or an agent, for example. */
  requestedBy?: string
  displayMode: RunVisibility
  model?: string
  /** Of a coding CLI's run. */
  tokensUsed?: number
  /** The coding CLI. */
  adapter?: string
  toolName?: string
  toolCallId?: string
  /** The assistant's message as the model has built it. */
  blocks?: unknown[]
}

/** Where the record leaves it open, what the user sees of it follows from who asked for the run. */
export type NewTranscriptRecord = Omit<TranscriptRecord, 'timestamp' | 'displayMode'> &
  Partial<Pick<TranscriptRecord, 'displayMode'>>

const MAX_UNWRITTEN_LINES = 1_000

type Dependencies = { agentDir: string; now: () => number; log: (message: string) => void }

export class RunTranscriptLog {
  readonly transcriptPath: string
  readonly sessionsDir: string
  readonly #dependencies: Dependencies
  /** What a full disk did not take goes ahead of the next line: it holds what the user and the agent have said. */
  #unwritten: string[] = []

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.transcriptPath = locateTranscript(dependencies.agentDir)
    this.sessionsDir = locateSessions(dependencies.agentDir)
    mkdirSync(this.sessionsDir, { recursive: true })
  }

  /** The name of a run's own file, which comes with the first record. */
  createSession(prefix = 'run'): string {
    return createRecordId(prefix, this.#dependencies.now())
  }

  getSessionPath(sessionId: string): string {
    return locateSession(this.#dependencies.agentDir, sessionId)
  }

  /** A run goes on when its record can't be written. Does not bring back the folder of an agent that was deleted. */
  append(record: NewTranscriptRecord, sessionId?: string): void {
    const line = this.#lineOf(record)
    this.#unwritten = [...this.#unwritten, line].slice(-MAX_UNWRITTEN_LINES)
    this.#tryTo(() => {
      for (; this.#unwritten.length > 0; this.#unwritten.shift()) appendLine(this.transcriptPath, this.#unwritten[0]!)
    })
    if (sessionId) this.#appendToSession(sessionId, line)
  }

  /**
   * What a run is to do. Where it was cut off and begins anew, the user would read their message twice: `firstAskedAt` tells
   * since when it may stand there. Answers whether it did not.
   */
  appendTask(record: NewTranscriptRecord, sessionId: string | null, firstAskedAt?: number): boolean {
    let isRepeated = false
    this.#tryTo(() => {
      isRepeated = firstAskedAt !== undefined && existsSync(this.transcriptPath) && this.#hasSince(firstAskedAt, record)
    })
    if (!isRepeated) this.append(record, sessionId ?? undefined)
    else if (sessionId) this.#appendToSession(sessionId, this.#lineOf(record))
    return !isRepeated
  }

  #hasSince(time: number, { role, content }: NewTranscriptRecord): boolean {
    for (const line of readLinesFromEnd(this.transcriptPath)) {
      const record = parseJson(line)
      if (!isRecord(record)) continue
      if (Date.parse(`${record.timestamp}`) < time) return false
      if (record.role === role && record.content === content) return true
    }
    return false
  }

  #lineOf({ role, content, ...record }: NewTranscriptRecord): string {
    const timestamp = new Date(this.#dependencies.now()).toISOString()
    const displayMode = record.displayMode ?? visibilityOf(role, record)
    return JSON.stringify({ timestamp, role, content, ...record, displayMode } satisfies TranscriptRecord)
  }

  #appendToSession(sessionId: string, line: string) {
    this.#tryTo(() => {
      if (!existsSync(this.sessionsDir)) mkdirSync(this.sessionsDir)
      appendLine(this.getSessionPath(sessionId), line)
    })
  }

  /** The run that was written to last comes first. */
  listSessionIds(limit = 50): string[] {
    return listSessionIds(this.#dependencies.agentDir, limit)
  }

  #tryTo(write: () => void) {
    try {
      write()
    } catch (error) {
      this.#dependencies.log(`a transcript line was not written: ${errorMessage(error)}`)
    }
  }
}

function visibilityOf(
  role: TranscriptRecord['role'],
  { source, requestedBy }: Pick<TranscriptRecord, 'source' | 'requestedBy'>,
) {
  if (role === 'system') return classifyEventVisibility(source, requestedBy)
  return role !== 'tool' && isUserChatEvent(source, requestedBy) ? 'chat' : 'hidden'
}
