/*
 * Keeps a list of lessons short. Once it has more than 100, the oldest 80 are grouped by their
 * tools, and the ten largest groups become one summary each, followed by the newest 20 as they
 * are. The result has at most 30 entries.
 */
import type { PlaybookEntry } from '../../../../window-bridge/agent-learning.ts'

const MAX_ENTRIES = 100
const FOLDED_ENTRIES = 80
const KEPT_ENTRIES = 20
const MAX_SUMMARIES = 10

/** Folds the oldest entries of a full list into one for each set of tools that was used often. */
export function consolidatePlaybook(entries: PlaybookEntry[], now: number): PlaybookEntry[] {
  if (entries.length <= MAX_ENTRIES) return entries
  const byAge = entries.toSorted((a, b) => a.timestamp - b.timestamp)
  const groups = Map.groupBy(byAge.slice(0, FOLDED_ENTRIES), ({ toolsUsed }) => toolSetKey(toolsUsed))
  // Largest first; among equals, the group with the oldest entry leads, since the sort is stable.
  const summaries = [...groups]
    .sort(([, first], [, second]) => second.length - first.length)
    .slice(0, MAX_SUMMARIES)
    .map(([key, group], index) => summarize(key, group, `summary_${now}_${index}`))
  return [...summaries, ...byAge.slice(-KEPT_ENTRIES)]
}

/**
 * The summary takes time, tools and pattern from the group's latest entry. A tie is no success:
 * with 2 of 4, 2 > 2 is false.
 */
function summarize(key: string, group: PlaybookEntry[], id: string): PlaybookEntry {
  const successes = group.filter(({ success }) => success).length
  const latest = group.reduce((last, entry) => (entry.timestamp > last.timestamp ? entry : last))
  return {
    id,
    timestamp: latest.timestamp,
    taskSummary: `Consolidated: ${successes}/${group.length} succeeded using [${key}]`,
    toolsUsed: latest.toolsUsed,
    success: successes > group.length - successes,
    pattern: latest.pattern,
    tokenCost: Math.round(group.reduce((sum, { tokenCost }) => sum + tokenCost, 0) / group.length),
  }
}

/**
 * Sorted, so that ['b', 'a'] and ['a', 'b'] share the key `a|b`.
 */
function toolSetKey(tools: string[]): string {
  return tools.toSorted().join('|') || '(none)'
}
