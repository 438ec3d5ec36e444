/** Moves old memories of the user that hardly anybody asked for out of the way, and writes down which. */
import { appendFile, mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '../../../window-bridge/result.ts'
import { splitTags } from '../memory-rows.ts'
import type { MemoryService } from '../memory-service.ts'
import {
  ARCHIVED_KEY,
  ARCHIVED_TAG,
  PROMOTED_THEME_TAG,
  STAGED_THEME_TAG,
  THEME_SOURCE_TAG,
  withTag,
} from '../memory-tags.ts'
import { readSweepSetting } from './sweep-settings.ts'

/**
 * Ages are compared and logged in milliseconds divided by this, so a day is 24 hours whatever the
 * local clock does.
 */
const DAY_MS = 86_400_000
/** So many are read before the rest of the app gets its turn. */
const MEMORIES_AT_ONCE = 2_000
/**
 * One of these tags is enough to keep a memory where it is. ARCHIVED_TAG is among them so that a
 * later run does not pick up what an earlier one moved.
 */
const PROTECTED_TAGS = ['important', PROMOTED_THEME_TAG, STAGED_THEME_TAG, THEME_SOURCE_TAG, ARCHIVED_TAG]

export type ArchiveConfig = {
  /** A memory must be older. */
  ageDays: number
  /** A memory must not have been recalled more often. */
  maxRecall: number
  /** Whoever has fewer memories keeps them all. */
  minCorpus: number
  maxPerRun: number
  now: number
  logPath: string
}
export type ArchivePassResult = {
  scanned: number
  archived: number
  /**
   * Candidates that stayed: those beyond the cap, those for which `archive` did not answer 'ok',
   * and those left over when the service closed midway.
   */
  skipped: number
  reason?: 'grace-period' | 'cap-hit'
}

type ArchiveOverrides = Partial<ArchiveConfig> & Pick<ArchiveConfig, 'logPath'>
type Candidate = { key: string; tags: string[]; createdAt: number; recallCount: number }
type StoredRow = { row: number; key: string; tags: string | null; created_at: number; recall_count: number }

export async function runArchivePass(
  memoryService: MemoryService,
  overrides: ArchiveOverrides,
  environment: NodeJS.ProcessEnv = process.env,
): Promise<ArchivePassResult> {
  const config = loadArchiveConfig(overrides, environment)
  const { scanned, candidates } = await findCandidates(memoryService, config)
  // `scanned` counts the unexpired memories, protected ones included. Below the minimum nothing is
  // moved, and the zeros say so although the memories were read.
  if (scanned < config.minCorpus) return { scanned: 0, archived: 0, skipped: 0, reason: 'grace-period' }

  // Oldest first, so the cap leaves the youngest for a later run. With a cap of 2 and creation
  // times 30, 10 and 20, those of 10 and 20 are taken.
  const chosen = candidates.toSorted((a, b) => a.createdAt - b.createdAt).slice(0, config.maxPerRun)
  let archived = 0
  for (const memory of chosen) {
    // The log is awaited in each round, so the service may have closed since the last one.
    if (memoryService.closed) break
    if (memoryService.archive('user', 'user', memory.key) !== 'ok') continue
    archived++
    // Written only after the move succeeded. A log that cannot be written is reported and the loop
    // goes on, as the memory is archived either way.
    await writeDown(memory, config).catch((error) => memoryService.log(`[archive] not noted: ${errorMessage(error)}`))
  }
  // With 120 candidates, a cap of 100 and 97 moved, the result is 97 archived, 23 skipped and
  // 'cap-hit'. Without a hit `reason` is absent.
  const isCapHit = candidates.length > chosen.length
  return { scanned, archived, skipped: candidates.length - archived, ...(isCapHit && { reason: 'cap-hit' }) }
}

/**
 * The overrides are spread last and win over the settings. A key that is present but undefined
 * wins too, so leave it out to get the setting.
 */
function loadArchiveConfig(overrides: ArchiveOverrides, environment: NodeJS.ProcessEnv): ArchiveConfig {
  return {
    ageDays: readSweepSetting(environment, 'TARVIO_DECAY_AGE_DAYS'),
    maxRecall: readSweepSetting(environment, 'TARVIO_DECAY_MAX_RECALL'),
    minCorpus: readSweepSetting(environment, 'TARVIO_DECAY_MIN_CORPUS_SIZE'),
    maxPerRun: readSweepSetting(environment, 'TARVIO_DECAY_MAX_PER_RUN'),
    now: Date.now(),
    ...overrides,
  }
}

async function findCandidates(memoryService: MemoryService, { ageDays, maxRecall, now }: ArchiveConfig) {
  const read = memoryService.getDb('user', 'user').prepare(
    `SELECT rowid AS row, key, tags, created_at, recall_count FROM memories
     WHERE rowid > ? AND (expires_at IS NULL OR expires_at > ?) ORDER BY rowid LIMIT ?`,
  )
  const candidates: Candidate[] = []
  let scanned = 0
  // Pages go by rowid, each starting behind the last row of the one before, so rows that vanish
  // meanwhile shift nothing. After each page the event loop gets a turn, in which the service may
  // close; hence the check before the next read.
  for (let last = -1; !memoryService.closed; await nextTurn()) {
    const rows = read.all(last, memoryService.now(), MEMORIES_AT_ONCE) as StoredRow[]
    if (rows.length === 0) break
    scanned += rows.length
    last = rows.at(-1)!.row
    for (const { key, tags, created_at, recall_count } of rows) {
      const memory = { key, tags: splitTags(tags) ?? [], createdAt: created_at, recallCount: recall_count }
      // Age must exceed the limit, while recalls may equal theirs: with 30 days and 2 recalls, a
      // memory exactly 30 days old stays, and an older one recalled twice goes.
      if (now - created_at > ageDays * DAY_MS && recall_count <= maxRecall && !isProtected(memory)) {
        candidates.push(memory)
      }
    }
  }
  return { scanned, candidates }
}

function isProtected({ key, tags }: Candidate): boolean {
  return key.startsWith(ARCHIVED_KEY) || PROTECTED_TAGS.some((tag) => tags.includes(tag))
}

/**
 * Appends one JSON object per line. `ts` is the start of the run, the same for all its lines, and
 * the age is rounded down: 45.9 days become 45.
 */
async function writeDown({ key, tags, createdAt, recallCount }: Candidate, { now, logPath }: ArchiveConfig) {
  const line = {
    ts: now,
    oldKey: key,
    newKey: ARCHIVED_KEY + key,
    tags: withTag(tags, ARCHIVED_TAG),
    ageDays: Math.floor((now - createdAt) / DAY_MS),
    recallCount,
    reason: 'archived',
  }
  await mkdir(dirname(logPath), { recursive: true })
  await appendFile(logPath, `${JSON.stringify(line)}\n`)
}
