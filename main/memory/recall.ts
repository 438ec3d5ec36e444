import type { DatabaseSync } from 'node:sqlite'
import { cutText } from '../cut-text.ts'

const MAX_QUERIES_KEPT = 50
const MIN_QUERY_LENGTH = 3
/** Whole prompts are asked with, and every memory that is found keeps them. */
const MAX_QUERY_LENGTH = 500

/** What is known of how often a memory was useful, as it is stored. */
export type RecallSignals = {
  recall_count: number
  last_read_at: number | null
  unique_queries_json: string | null
}

/** Counts one recall of a memory and remembers what it was asked for with. */
export function countRecall(db: DatabaseSync, id: string, query: string | undefined, now: number): void {
  const asked = cutText((query ?? '').toLowerCase().trim().replace(/\s+/g, ' '), MAX_QUERY_LENGTH)
  if (asked.length < MIN_QUERY_LENGTH) {
    db.prepare('UPDATE memories SET recall_count = recall_count + 1, last_read_at = ? WHERE id = ?').run(now, id)
    return
  }
  const row = db.prepare('SELECT unique_queries_json AS queries FROM memories WHERE id = ?').get(id)
  if (!row) return
  const queries: string[] = JSON.parse((row.queries as string | null) ?? '[]')
  const known = queries.includes(asked) ? queries : [...queries, asked].slice(-MAX_QUERIES_KEPT)
  db.prepare(
    'UPDATE memories SET recall_count = recall_count + 1, last_read_at = ?, unique_queries_json = ? WHERE id = ?',
  ).run(now, JSON.stringify(known), id)
}
