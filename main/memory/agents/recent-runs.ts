/** Once a day, a note among an agent's others sums up what it has worked on since the last one. */
import { createReadStream, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { ByteLines } from '../../byte-lines.ts'
import { cutText } from '../../cut-text.ts'
import type { MemorySync } from '../notes/memory-sync.ts'
import { StructuredMemory } from '../notes/structured-memory.ts'
import { WorkLock } from '../work-lock.ts'
import { NOTES_OF_RUNS } from './ledger-file.ts'
import { listLines } from './shortened.ts'

const MEMORY_FILE = 'recent-runs.md'
const MIN_TIME_BETWEEN_MS = 24 * 3_600_000
const MIN_SESSIONS = 5
/**
 * For each of the three sections, not for the whole note.
 */
const MAX_LINES = 12
const MAX_LINE_LENGTH = 220

/**
 * A skipped outcome without a reason means that it wasn't due yet: less than a day has passed, or
 * there are fewer than five other runs.
 */
export type ConsolidationOutcome =
  | { status: 'consolidated'; sessionIds: string[]; memoryFile: string }
  | { status: 'skipped'; sessionIds: string[]; reason?: 'lock_unavailable' | 'agent_closed' }
  | { status: 'failed'; sessionIds: string[]; reason: string }

type Options = {
  agentDir: string
  agentName: string
  /** Of the run that has just ended. The note leaves it out. */
  currentSessionId: string
  /** Aborts when the agent is deleted or its account left. From then on nothing is written. */
  signal?: AbortSignal
  memorySync: MemorySync
  now: () => number
}

/** After each run. Does nothing until a day has passed and there are five other runs to tell of. */
export async function writeRecentRunsMemory(options: Options): Promise<ConsolidationOutcome> {
  const { agentDir, agentName, currentSessionId, signal, memorySync, now } = options
  const memoryDir = join(agentDir, 'memory')
  const transcriptDir = join(agentDir, 'transcripts')
  // The same file serves as a lock and as the record of when the last summary was made.
  const lock = new WorkLock(join(memoryDir, '.consolidate-lock'))
  const lastDoneAt = lock.readLastDoneAt()
  if (now() - lastDoneAt < MIN_TIME_BETWEEN_MS) return { status: 'skipped', sessionIds: [] }
  const sessionIds = listSessions(transcriptDir, lastDoneAt).filter((id) => id !== currentSessionId)
  // Checked before the folder is made and the lock taken, so a call that comes too early leaves no
  // trace on the disk.
  if (sessionIds.length < MIN_SESSIONS) return { status: 'skipped', sessionIds: [] }

  mkdirSync(memoryDir, { recursive: true })
  // Nothing is awaited up to here, so of two calls in this process the first has the lock before
  // the second begins.
  if (!lock.tryAcquire()) return { status: 'skipped', sessionIds, reason: 'lock_unavailable' }
  try {
    const content = await buildRecentRunsSummary(agentName, sessionIds, transcriptDir)
    // The agent may have gone while the transcripts were being read. No await stands between this
    // check and the save, so a deletion in this process can't come between them.
    if (signal?.aborted || !existsSync(memoryDir)) {
      lock.rollBack()
      return { status: 'skipped', sessionIds, reason: 'agent_closed' }
    }
    new StructuredMemory({ dir: memoryDir, memorySync, now }).save({
      filename: MEMORY_FILE,
      name: NOTES_OF_RUNS.recent,
      description: 'Consolidated summary of recent agent sessions',
      type: 'project',
      content,
    })
    // Released only after the save, as this is what starts the next day's wait. The other ways out
    // roll back instead, so that an attempt without a note doesn't count and a later run can try
    // again.
    lock.release()
    return { status: 'consolidated', sessionIds, memoryFile: MEMORY_FILE }
  } catch (error) {
    lock.rollBack()
    return { status: 'failed', sessionIds, reason: errorMessage(error) }
  }
}

/**
 * Gives the ids of the transcripts changed after the given time, in the order of the folder's
 * listing. That order also decides whose lines fill the sections first. A file that vanishes
 * between the listing and the look at its time counts as 0 and is left out.
 */
function listSessions(transcriptDir: string, since: number): string[] {
  const files = existsSync(transcriptDir) ? readdirSync(transcriptDir) : []
  return files
    .filter((name) => name.endsWith('.jsonl'))
    .filter((name) => (statSync(join(transcriptDir, name), { throwIfNoEntry: false })?.mtimeMs ?? 0) > since)
    .map((name) => name.slice(0, -'.jsonl'.length))
}

type Digest = { tasks: string[]; outcomes: string[]; issues: string[] }

async function buildRecentRunsSummary(agentName: string, sessionIds: string[], transcriptDir: string): Promise<string> {
  const digest: Digest = { tasks: [], outcomes: [], issues: [] }
  // These are the digest's own arrays, so the check in the loop sees what is pushed below.
  const sections = [digest.tasks, digest.outcomes, digest.issues]
  for (const id of sessionIds) {
    // Reading goes on while even one section has room: with 12 tasks, 12 outcomes and 3 issues the
    // next transcript is still opened.
    if (sections.every(({ length }) => length >= MAX_LINES)) break
    const session = await readSession(join(transcriptDir, `${id}.jsonl`))
    digest.tasks.push(...session.tasks)
    digest.outcomes.push(...session.outcomes)
    digest.issues.push(...session.issues)
  }
  // The last transcript read may overshoot, as 11 tasks and 20 more make 31, so each section is
  // cut to 12 here.
  const list = (lines: string[], none: string) => listLines(lines.length > 0 ? lines.slice(0, MAX_LINES) : [none])
  return `Consolidated recent runs for ${agentName}.

## Recent Tasks
${list(digest.tasks, 'No recent tasks captured.')}

## Outcomes
${list(digest.outcomes, 'No successful outcomes captured.')}

## Open Issues
${list(digest.issues, 'No unresolved issues captured.')}`
}

/** A transcript of which a line can't be read says nothing. */
async function readSession(path: string): Promise<Digest> {
  const digest: Digest = { tasks: [], outcomes: [], issues: [] }
  // A chunk can end in the middle of a line. The rest is held back until the next chunk, and the
  // last line, which may lack a line break, is taken after the loop.
  const lines = new ByteLines()
  try {
    for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) {
      for (const line of lines.add(chunk)) noteLine(line, digest)
    }
    noteLine(lines.takeRest(), digest)
    return digest
  } catch {
    // A new, empty digest, because the other may already hold lines from before the damaged one. A
    // file that can't be opened ends up here too.
    return { tasks: [], outcomes: [], issues: [] }
  }
}

function noteLine(line: string, { tasks, outcomes, issues }: Digest) {
  // An empty line must not reach the parser: it would throw, and the whole transcript would be
  // lost.
  if (!line.trim()) return
  const entry: unknown = JSON.parse(line)
  const text = isRecord(entry) && isText(entry.content) ? cutText(entry.content.trim(), MAX_LINE_LENGTH) : ''
  if (!isRecord(entry) || !text) return
  const { role } = entry
  // An answer stands there as the model gave it, and once more as the user saw it.
  const add = (lines: string[]) => lines.at(-1) !== text && lines.push(text)
  // For an answer, "error:" counts only at its start, but "failed" anywhere. "No error found" is
  // thus an outcome when the assistant says it, yet an issue in a tool's result. Other results of
  // tools, and other roles, are dropped.
  if (role === 'user') add(tasks)
  else if (role === 'assistant') add(/^error:|failed|exception|blocked/i.test(text) ? issues : outcomes)
  else if (role === 'tool' && /error|failed/i.test(text)) add(issues)
}
