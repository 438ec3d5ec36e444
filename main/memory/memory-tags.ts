import type { DatabaseSync } from 'node:sqlite'
import { inTransaction } from '../in-transaction.ts'
import { renameKeyInEdges } from './edges.ts'
import { joinTags, splitTags } from './memory-rows.ts'

export const ARCHIVED_TAG = 'archived'
/** What the keys of archived memories begin with. */
export const ARCHIVED_KEY = 'archive:'
/** What the keys of agents' runs begin with: the ledgers hold these, too. In time there are thousands for each agent. */
export const LEDGER_KEYS = ['research-ledger:', 'continuity-ledger:']
/** On a theme that the app found by itself and that has not proved useful yet. It is deleted when it never does. */
export const STAGED_THEME_TAG = 'dream:staged'
/** On a theme that has. */
export const PROMOTED_THEME_TAG = 'dream:promoted'
/** On the notes that a theme was made of. */
export const THEME_SOURCE_TAG = 'rem:source'
/** Memories whose tags hold one of these are found only by those who ask for it. */
export const SEARCH_EXCLUDED_TAGS = [STAGED_THEME_TAG, ARCHIVED_TAG]

/** Answers the same list when there is nothing to change. */
type ChangeTags = (tags: string[]) => string[]

/** False when there is no such memory. */
export function changeTags(db: DatabaseSync, key: string, now: number, change: ChangeTags): boolean {
  return inTransaction(db, () => {
    const tags = readTags(db, key)
    if (!tags) return false
    const changed = change(tags)
    if (changed !== tags) {
      db.prepare('UPDATE memories SET tags = ?, updated_at = ? WHERE key = ?').run(joinTags(changed), now, key)
    }
    return true
  })
}

/** Gives a memory another key and other tags. Its links follow. */
export function moveMemory(db: DatabaseSync, from: string, to: string, now: number, change: ChangeTags) {
  return inTransaction(db, () => {
    if (readTags(db, to)) return 'collision'
    const tags = readTags(db, from)
    if (!tags) return 'not-found'
    const move = db.prepare('UPDATE memories SET key = ?, tags = ?, updated_at = ? WHERE key = ?')
    move.run(to, joinTags(change(tags)), now, from)
    renameKeyInEdges(db, from, to)
    return 'ok'
  })
}

/** null when there is no such memory. */
function readTags(db: DatabaseSync, key: string): string[] | null {
  const row = db.prepare('SELECT tags FROM memories WHERE key = ?').get(key)
  return row ? (splitTags(row.tags as string | null) ?? []) : null
}

export function withTag(tags: string[], tag: string): string[] {
  return tags.includes(tag) ? tags : [...tags, tag]
}
