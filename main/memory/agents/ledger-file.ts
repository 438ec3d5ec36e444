/**
 * An agent's ledgers are notes among its others: one block for each run, the newest first. They are for models that begin
 * afresh, and the user may edit them.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { NormalizedEvent } from '../../../window-bridge/chat.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { readTextStart } from '../../files/read-text-part.ts'
import type { MemoryService } from '../memory-service.ts'
import { LEDGER_KEYS } from '../memory-tags.ts'
import type { FileMemory } from '../notes/file-memory.ts'
import { stripFrontmatter } from '../notes/front-matter.ts'
import type { MemorySync } from '../notes/memory-sync.ts'
import { StructuredMemory } from '../notes/structured-memory.ts'
import type { AgentDescription } from './agent-description.ts'
import { fold, joinParts } from './shortened.ts'

/** What the notes are called that the app writes of an agent's runs. The agent's prompt shows what stands in them. */
export const NOTES_OF_RUNS = {
  continuity: 'Continuity Ledger',
  research: 'Research Ledger',
  recent: 'Recent Runs',
} as const

/** A run that has ended, as the writers of the ledgers are told of it. */
export type LedgerRun = {
  agentDir: string
  agentId: string
  agentName: string
  runId: string
  task: string
  output: string
  startedAt: number
  /** Now, when absent. */
  completedAt?: number
  status?: string
  /** What started it, and who asked for it. */
  source?: string
  requestedBy?: string
  /** The agent was to forget something, which may stand in all that it was told before. */
  hasForgotten?: boolean
  config?: AgentDescription
  /** Only runs of local command line tools have them. */
  events?: NormalizedEvent[]
  /** Without it, the run is in the ledger alone. */
  memoryService?: MemoryService | null
  memorySync: MemorySync
  now: () => number
}

export type Ledger = {
  /** Begins the keys of its memories, and names its file. */
  key: string
  name: string
  description: string
  introduction: string
  /** Ends each run. Its words are in no memory, or whoever searches for a company would find every run. */
  rule: string
  maxRuns: number
  /** Stands between time and name in a run's heading. */
  dash: '—' | '-'
  createdBy: string
  /** A tag of its memories. */
  subject: string
}

/** An agent that works each hour would have forgotten after two days what it was told. */
const OLDER_RUNS_OF_USER = 10
export const FORGETTING_MARK = 'Something was to be forgotten.'
/** No run takes longer. */
const MAX_RUN_MS = 24 * 60 * 60_000
/** More than fifty runs take. */
const MAX_LEDGER_LENGTH = 1_000_000

/** Markdown of the runs themselves has headings too. */
const RUN_HEADING = /^(?=### \d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?Z [—-] )/m

/** For prompts: empty when there is no ledger, or none that can be read. The rule stands above them there. */
export function readRuns(agentDir: string, ledger: Ledger): string[] {
  const runs = splitRuns(readTextStart(ledgerPath(agentDir, ledger), MAX_LEDGER_LENGTH))
  return runs.map((run) => run.replace(`\n\n${ledger.rule}`, ''))
}

/**
 * Puts a run on top, in place of an earlier entry of the same run, and lets the agent find it among its memories. False when the
 * agent was deleted or its account left meanwhile: then nothing is written any more.
 */
export function enterRun(ledger: Ledger, run: LedgerRun, parts: (string | false)[], tags: string[]): boolean {
  const { agentDir, agentId, agentName, runId, memoryService, memorySync, now } = run
  if (!existsSync(agentDir) || memoryService?.closed) return false
  const { key, name, description, introduction, rule, maxRuns, dash, createdBy, subject } = ledger

  const completedAt = new Date(run.completedAt ?? now()).toISOString()
  const body = joinParts([`Run: ${runId}`, ...parts])
    .split(RUN_HEADING)
    .join(' ') // a quoted heading begins no run
  const account = `### ${completedAt} ${dash} ${fold(agentName)}\n\n${body}`
  const path = ledgerPath(agentDir, ledger)
  // One that is there but can't be read is not replaced: the earlier runs would be lost.
  const isThere = statSync(path, { throwIfNoEntry: false })
  if (isThere && !isThere.isFile()) throw new Error(`${path} is not a regular file`)
  const earlier = isThere ? splitRuns(readFileSync(path, 'utf8')) : []
  const others = earlier.filter((other) => runIdOf(other) !== runId && !isSameFailure(other, account))
  const runs = [joinParts([account, rule]), ...others]
    .filter((one, index) => index < maxRuns || isFromUser(one) || hasForgotten(one))
    .slice(0, maxRuns + OLDER_RUNS_OF_USER)
  const content = `${introduction}\n\n## Runs\n${runs.join('\n\n')}\n`
  const notes = new StructuredMemory({ dir: join(agentDir, 'memory'), memorySync, now })
  notes.save({ filename: basename(path), name, description, type: 'project', content })

  try {
    const allTags = [key, subject, `agent:${agentId}`, ...tags]
    memoryService?.set('agent', agentId, `${key}:${runId}`, account, { createdBy, tags: allTags })
  } catch (error) {
    memoryService?.log(`[memory] ${key} of ${agentId} not stored as a memory: ${errorMessage(error)}`)
  }
  return true
}

/**
 * Takes the run out in which an agent wrote something down at that time, unless that has long made room for others. The user had
 * told it in the task of that run, and the next prompts would tell it again.
 */
export function dropRunAt(writtenAt: number, agentId: string, notes: FileMemory, memories: MemoryService | null): void {
  const isOfRun = (block: string) => {
    const tookMs = Date.parse(/^### (\S+)/.exec(block)?.[1] ?? '') - Math.floor(writtenAt)
    return tookMs >= 0 && tookMs < MAX_RUN_MS
  }
  for (const key of LEDGER_KEYS) {
    const filename = `${key.slice(0, -1)}.md`
    const ledger = notes.list().find((note) => note.filename === filename)
    const blocks = notes.readMemoryFile(filename)?.content.split(RUN_HEADING) ?? []
    const run = blocks.findLast(isOfRun)
    if (!ledger || !run) continue
    notes.save({ ...ledger, content: blocks.filter((block) => block !== run).join('') })
    memories?.delete('agent', agentId, `${key}${runIdOf(run)}`)
  }
}

function splitRuns(text: string): string[] {
  return stripFrontmatter(text)
    .split(RUN_HEADING)
    .filter((block) => RUN_HEADING.test(block))
    .map((block) => block.trim())
}

/** A weekend without the network would leave nothing else. */
function isSameFailure(one: string, other: string): boolean {
  const attempt = attemptOf(one)
  return /^(?:Source: .*\n\n)?Status: failed\n/.test(attempt) && attempt === attemptOf(other)
}

/** What was tried, without when and how it ended. */
function attemptOf(block: string): string {
  return block.slice(0, block.lastIndexOf('\n\nOutcome:\n')).replace(/^[\s\S]*?\nRun: .*\n\n/, '')
}

/** What the user has said before it is told no more, so it has to stay as long as that. */
export function hasForgotten(block: string): boolean {
  return block.includes(`\n\n${FORGETTING_MARK}\n\nStatus: `)
}

/** In the agent's chat. */
export function isFromUser(block: string): boolean {
  return /^[^\n]*\n\nRun: .*\n\nSource: agent_message requestedBy=user\n/.test(block)
}

function runIdOf(block: string): string | undefined {
  return /^Run: (.*)$/m.exec(block)?.[1]?.trim()
}

function ledgerPath(agentDir: string, { key }: Ledger): string {
  return join(agentDir, 'memory', `${key}.md`)
}
