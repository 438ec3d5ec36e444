/**
 * The links between the memories of one file. Both ends are keys; a link whose title names no memory yet dangles, with
 * `target_id` null, until one is written.
 */
import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '../in-transaction.ts'
import { slugify } from './slug.ts'
import { parseWikilinks } from './wikilinks.ts'

/** Which kind of work made a link. */
export type EdgePhase = 'wikilink' | 'co-activation' | 'cross-ref' | 'import-llm'

type IndexOptions = {
  /** Keeps the links that came from use and from imports, which the text does not hold. */
  keepLearned?: boolean
  now?: number
}

/** Makes the outgoing links of a memory those of its text. */
export function indexEdges(db: DatabaseSync, sourceKey: string, text: string, options: IndexOptions = {}): void {
  const { keepLearned = false, now = Date.now() } = options
  if (typeof sourceKey !== 'string' || !sourceKey) throw new Error('indexEdges: sourceKey must be a non-empty string')
  const titles = parseWikilinks(text)
  inTransaction(db, () => {
    if (keepLearned) {
      const isGone = "created_by_phase = 'wikilink' AND target_title NOT IN (SELECT value FROM json_each(?))"
      db.prepare(`DELETE FROM edges WHERE source_id = ? AND ${isGone}`).run(sourceKey, JSON.stringify(titles))
    } else db.prepare('DELETE FROM edges WHERE source_id = ?').run(sourceKey)
    if (titles.length === 0) return
    // A learned link that is now written fades no more.
    const insert = db.prepare(
      `INSERT INTO edges (source_id, target_title, created_at) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET created_by_phase = 'wikilink', weight = max(weight, excluded.weight)`,
    )
    for (const title of titles) insert.run(sourceKey, title, now)
  })
}

/** The links of a deleted memory go. Those that led to it dangle again, unless they came from use alone: they would go on naming it. */
export function dropEdgesOfKey(db: DatabaseSync, key: string): void {
  inTransaction(db, () => {
    db.prepare('DELETE FROM edges WHERE source_id = ?').run(key)
    db.prepare("DELETE FROM edges WHERE target_id = ? AND created_by_phase IN ('co-activation', 'cross-ref')").run(key)
    db.prepare('UPDATE edges SET target_id = NULL WHERE target_id = ?').run(key)
  })
}

/**
 * Points the dangling links of a file, or those of one memory, at the memories they name. A title names the memory with
 * that key or, failing that, with the key that is made of the title.
 */
export function resolveDanglingEdges(db: DatabaseSync, sourceKey?: string): void {
  const dangling = sourceKey === undefined ? 'target_id IS NULL' : 'target_id IS NULL AND source_id = ?'
  const titles = db
    .prepare(`SELECT DISTINCT target_title AS title FROM edges WHERE ${dangling}`)
    .all(...(sourceKey === undefined ? [] : [sourceKey])) as { title: string }[]
  if (titles.length === 0) return
  inTransaction(db, () => {
    const find = db.prepare('SELECT key FROM memories WHERE key = ?')
    const resolve = db.prepare('UPDATE edges SET target_id = ? WHERE target_title = ? AND target_id IS NULL')
    for (const { title } of titles) {
      const key = [title, slugify(title)].find((candidate) => find.get(candidate))
      if (key !== undefined) resolve.run(key, title)
    }
  })
}

/** Links follow a memory that gets another key. */
export function renameKeyInEdges(db: DatabaseSync, from: string, to: string): void {
  // A memory may link to both keys; then one of the two links stays.
  db.prepare('UPDATE OR REPLACE edges SET source_id = ? WHERE source_id = ?').run(to, from)
  db.prepare('UPDATE OR REPLACE edges SET target_title = ?, target_id = ? WHERE target_title = ?').run(to, to, from)
  db.prepare('UPDATE edges SET target_id = ? WHERE target_id = ?').run(to, from)
}
