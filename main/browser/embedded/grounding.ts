/** Finds elements by a description, for pages whose elements can't be named otherwise. */
import type { EscalationHint } from './action-result.ts'
import type { BrowserTab } from './browser-tab.ts'
import type { TargetEntry } from './element-targets.ts'
import type { ElementFingerprint } from './fingerprint.ts'
import type { Box } from './page-frames.ts'
import { MEDIA_COVERAGE_SCRIPT } from './page-scripts/grounding-overlay.ts'

/**
 * Both the default and the upper bound: a caller who asks for 50 still gets 10.
 */
const MAX_CANDIDATES = 10
/**
 * One matching word out of six scores about 0.12 and stays, one out of eight scores about 0.09 and
 * is dropped.
 */
const MIN_MATCH_SCORE = 0.1
const MIN_CLEAR_MARGIN = 0.15
const HEAVY_CANVAS_COVERAGE = 0.5

export type GroundingEntry = { id: string; interactive_index: number; entry: TargetEntry }
export type GroundingCandidate = {
  id: string
  interactive_index: number
  role: string
  name: string
  bbox: Box
  /**
   * Counts from 1 in the order of the answer, unlike interactive_index, which is taken over from
   * the entry.
   */
  label_index: number
  name_match_score: number
  fingerprint: ElementFingerprint
}
export type GroundingConfidence = { top_candidate_confidence: number; margin: number; ambiguous: boolean }
/**
 * A query that fits nothing falls back to visibility_order, a blank one gives empty_query. With no
 * entries at all, a query still counts as name_match and a blank one as visibility_order.
 */
type MatchedBy = 'name_match' | 'visibility_order' | 'empty_query'

export function rankGroundingCandidates(
  entries: GroundingEntry[],
  query: string,
  limit = MAX_CANDIDATES,
): { candidates: GroundingCandidate[]; matched_by: MatchedBy } {
  // Zero, negative numbers and NaN become 1, and 2.9 becomes 2.
  const count = Math.min(MAX_CANDIDATES, Math.max(1, Math.trunc(limit) || 1))
  const wanted = query.trim()
  const scored = entries.map((entry) => ({ entry, score: wanted ? nameMatchScore(wanted, entry.entry.name) : 0 }))
  // Best score first; equal scores keep the order of their interactive_index, so the same page
  // gives the same labels.
  const matches = scored
    .filter(({ score }) => score >= MIN_MATCH_SCORE)
    .sort((a, b) => b.score - a.score || a.entry.interactive_index - b.entry.interactive_index)
  const isMatch = wanted !== '' && (matches.length > 0 || entries.length === 0)
  // Without a match the entries come in the order they were given, all with score 0, even if one
  // had scored a little below the minimum.
  const shown = isMatch ? matches : scored.map(({ entry }) => ({ entry, score: 0 }))
  return {
    candidates: shown.slice(0, count).map(({ entry: { id, interactive_index, entry }, score }, place) => ({
      id,
      interactive_index,
      role: entry.role,
      name: entry.name,
      bbox: entry.bbox,
      label_index: place + 1,
      name_match_score: Math.round(score * 1_000) / 1_000,
      fingerprint: entry.fingerprint,
    })),
    matched_by: isMatch ? 'name_match' : wanted || entries.length === 0 ? 'visibility_order' : 'empty_query',
  }
}

/** From 0 to 1: how many words of the query the name has, and whether it holds the query as it stands. */
export function nameMatchScore(query: string, name: string): number {
  // For "save draft", the name "Save" has one of two words and gets 0.35, while "Save draft now"
  // has both and contains the query, which makes 1.
  const [wanted, given] = [tokensOf(query), tokensOf(name)]
  if (wanted.length === 0 || given.length === 0) return 0
  const coverage = wanted.filter((token) => given.includes(token)).length / wanted.length
  // Compares the plain text and not the words, so "ave" still gets 0.3 on "Save".
  const isContained = name.trim().toLowerCase().includes(query.trim().toLowerCase())
  return Math.min(1, 0.7 * coverage + (isContained ? 0.3 : 0))
}

function tokensOf(text: string): string[] {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9\s]+/g, ' ')
    .split(/\s+/)
    .filter(Boolean)
}

/**
 * Expects the best candidate first, as rankGroundingCandidates returns them. Two candidates with
 * score 0 have no margin and are ambiguous.
 */
export function isGroundingAmbiguous(candidates: Pick<GroundingCandidate, 'name_match_score'>[]): GroundingConfidence {
  const [first, second] = candidates.map(({ name_match_score }) => name_match_score)
  if (first === undefined) return { top_candidate_confidence: 0, margin: 0, ambiguous: false }
  const confidence = clamp(first)
  if (second === undefined) return { top_candidate_confidence: confidence, margin: 1, ambiguous: false }
  // The divisor is at least 1, so for scores up to 1 the margin is the plain difference: 1 and 0.7
  // are clear, 0.7 and 0.6 are not.
  const margin = clamp((first - second) / Math.max(first, 1))
  return { top_candidate_confidence: confidence, margin, ambiguous: margin < MIN_CLEAR_MARGIN }
}

function clamp(value: number): number {
  return Math.min(1, Math.max(0, Number.isFinite(value) ? value : 0))
}

export async function detectEscalationHint(tab: BrowserTab, elements: number): Promise<EscalationHint | undefined> {
  if (elements === 0) return 'empty_ax'
  // If the script fails in the page, the coverage counts as 0 and no hint is given.
  const coverage = await tab.evaluate(MEDIA_COVERAGE_SCRIPT).catch(() => 0)
  return typeof coverage === 'number' && coverage >= HEAVY_CANVAS_COVERAGE ? 'heavy_canvas' : undefined
}
