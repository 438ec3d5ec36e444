/**
 * Decides about the themes that were found by themselves: those whose sources agents and user keep coming back to are kept
 * for good, and those that nobody needed for a month are deleted.
 */
import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MemoryEntry } from '../../../window-bridge/memory.ts'
import { isRecord, isText } from '../../../window-bridge/shapes.ts'
import { inTransaction } from '../../in-transaction.ts'
import { parseJson } from '../../parse-json.ts'
import { cosineSimilarity } from '../embedding/vectors.ts'
import type { MemoryService } from '../memory-service.ts'
import { PROMOTED_THEME_TAG, STAGED_THEME_TAG } from '../memory-tags.ts'
import { readSweepSetting } from './sweep-settings.ts'
import { readTheme } from './theme-text.ts'

const DAY_MS = 86_400_000
/**
 * These add up to 1 and no signal exceeds 1, so with them the score can't pass 1 either. The score
 * looks up each weight by the name of its signal, so the keys here also define which signals
 * exist.
 */
const DEFAULT_WEIGHTS = {
  relevance: 0.3,
  frequency: 0.24,
  diversity: 0.15,
  recency: 0.15,
  consolidation: 0.1,
  richness: 0.06,
}
/** What counts in full. */
const MANY_RECALLS = 50
const MANY_QUERIES = 50
const MANY_SOURCES = 10
const MANY_LINKS = 10
const MANY_TOKENS = 500
/**
 * A rough conversion: a body of 1,000 characters counts as 250 tokens, half of MANY_TOKENS, and so
 * adds 0.25 to richness.
 */
const CHARACTERS_PER_TOKEN = 4
const FADING_DAYS = 30

type Signals = typeof DEFAULT_WEIGHTS
type Source = { recallCount: number; queries: string[]; embedding: number[] | null }
/** One line of the audit file. */
export type DreamAuditRecord = {
  ts: number
  key: string
  title: string
  decision: 'promoted' | 'expired' | 'kept'
  score: number
  signals: Signals
  /**
   * The raw numbers, since the capped signals no longer tell them apart: 50 recalls and 80 both
   * give a frequency of 1.
   */
  gates: { recallCount: number; uniqueQueriesCount: number }
}
export type DreamPromotionResult = { scanned: number; promoted: number; expired: number; kept: number }

type Dream = {
  environment: NodeJS.ProcessEnv
  /** When the cycle began. */
  now: number
  auditPath: string
}

/**
 * Judges first and writes last. Each staged theme gets its verdict in a loop that pauses between
 * themes; then the list is read again, and the verdicts whose ids are still on it are carried out
 * together. The counts come from that second list, so a theme that vanished meanwhile is missing
 * from scanned too.
 */
export async function promoteDreamThemes(memories: MemoryService, dream: Dream): Promise<DreamPromotionResult> {
  const decide = createJudge(memories, dream)
  // By id, because a rewritten theme keeps its key: looked up by key, the verdict on the old text
  // would fall on the new one.
  const decisions = new Map<string, DreamAuditRecord>()
  for (const theme of listStaged(memories)) {
    decisions.set(theme.id, decide(theme))
    // Lets other work run between two themes. The wait rejects once the memories are closing,
    // which ends the pass before anything is written.
    await nextTurn(undefined, { signal: memories.closing })
  }
  // Whatever the user has rewritten meanwhile is another memory by now.
  const records = listStaged(memories).flatMap(({ id }) => decisions.get(id) ?? [])
  // There must be no await between the second listing and this call, or a theme could change again
  // in between.
  carryOut(memories, records, dream.auditPath)
  const count = (decision: string) => records.filter((record) => record.decision === decision).length
  return { scanned: records.length, promoted: count('promoted'), expired: count('expired'), kept: count('kept') }
}

export function listStaged(memories: MemoryService): MemoryEntry[] {
  return memories.listByTag('user', 'user', STAGED_THEME_TAG)
}

function createJudge(memories: MemoryService, { environment, now }: Dream) {
  const weights = readWeights(environment)
  const promoteThreshold = readSweepSetting(environment, 'TARVIO_DREAM_PROMOTE_THRESHOLD')
  const minRecall = readSweepSetting(environment, 'TARVIO_DREAM_MIN_RECALL')
  const minUniqueQueries = readSweepSetting(environment, 'TARVIO_DREAM_MIN_UNIQUE_QUERIES')
  const maxStagedAgeDays = readSweepSetting(environment, 'TARVIO_DREAM_MAX_STAGED_AGE_DAYS')

  return (theme: MemoryEntry): DreamAuditRecord => {
    const { title, body, related, sourceKeys } = readTheme(theme.value)
    // A source that is gone drops out here and so lowers consolidation as well as the recalls and
    // questions.
    const sources = sourceKeys.flatMap((key) => findSource(memories, key) ?? [])
    const recallCount = sources.reduce((sum, source) => sum + source.recallCount, 0)
    // A question that reached several sources counts once: [a, b] and [b] make 2, whereas recalls
    // are simply added up.
    const uniqueQueriesCount = new Set(sources.flatMap(({ queries }) => queries)).size
    const ageDays = (now - theme.createdAt) / DAY_MS
    const signals: Signals = {
      relevance: relevanceOf(memories.getEmbedding('user', 'user', theme.key), sources),
      frequency: Math.min(1, recallCount / MANY_RECALLS),
      diversity: Math.min(1, uniqueQueriesCount / MANY_QUERIES),
      recency: Math.exp(-Math.max(0, ageDays) / FADING_DAYS),
      consolidation: Math.min(1, sources.length / MANY_SOURCES),
      richness:
        0.5 * Math.min(1, body.length / CHARACTERS_PER_TOKEN / MANY_TOKENS) +
        0.5 * Math.min(1, related.length / MANY_LINKS),
    }
    const score = Object.entries(signals).reduce(
      (sum, [name, signal]) => sum + signal * weights[name as keyof Signals],
      0,
    )
    // All three must hold. A score of NaN fails the first, as no comparison with NaN is true.
    const isUseful = score >= promoteThreshold && recallCount >= minRecall && uniqueQueriesCount >= minUniqueQueries
    // Usefulness is asked first, so a theme that passes is promoted however old it is. At exactly
    // the maximum age it still stays.
    const decision = isUseful ? 'promoted' : ageDays > maxStagedAgeDays ? 'expired' : 'kept'
    const gates = { recallCount, uniqueQueriesCount }
    return { ts: now, key: theme.key, title: title || theme.key, decision, score, signals, gates }
  }
}

/** What the user sets is merged over the usual weights. One that is no number stops every promotion. */
function readWeights({ TARVIO_DREAM_WEIGHTS_JSON: text }: NodeJS.ProcessEnv): Signals {
  const weights = parseJson(text ?? '')
  // Weights aren't scaled back: {"recency": 0.3} replaces one of them, and the sum becomes 1.15.
  return isRecord(weights) ? { ...DEFAULT_WEIGHTS, ...weights } : DEFAULT_WEIGHTS
}

/** Null when it was deleted or archived. */
function findSource(memories: MemoryService, key: string): Source | null {
  const signals = memories.getRecallSignals('user', 'user', key)
  if (!signals) return null
  const queries = parseJson(signals.unique_queries_json ?? '')
  return {
    recallCount: signals.recall_count,
    queries: Array.isArray(queries) ? queries.filter(isText) : [],
    embedding: memories.getEmbedding('user', 'user', key),
  }
}

/**
 * The mean over those sources that have an embedding; the others are left out instead of counting
 * as 0, so 0.8, 0.6 and a missing one give 0.7. The length check also keeps reduce from throwing
 * on an empty list.
 */
function relevanceOf(theme: number[] | null, sources: Source[]): number {
  const similarities = sources.flatMap(({ embedding }) =>
    theme && embedding ? cosineSimilarity(theme, embedding) : [],
  )
  return similarities.length > 0 ? similarities.reduce((sum, one) => sum + one) / similarities.length : 0
}

/** All of them or none, so that the audit file tells no more and no less than what happened. */
function carryOut(memories: MemoryService, records: DreamAuditRecord[], auditPath: string) {
  if (records.length === 0) return
  inTransaction(memories.getDb('user', 'user'), () => {
    for (const { key, decision } of records) {
      if (decision === 'expired') memories.delete('user', 'user', key)
      if (decision !== 'promoted') continue
      memories.addTag('user', 'user', key, PROMOTED_THEME_TAG)
      memories.removeTag('user', 'user', key, STAGED_THEME_TAG)
    }
    // Last inside the callback, so that an error from the disk is thrown while the transaction is
    // still open. Written earlier, the lines would remain even if a later delete failed.
    mkdirSync(dirname(auditPath), { recursive: true })
    appendFileSync(auditPath, records.map((record) => `${JSON.stringify(record)}\n`).join(''))
  })
}
