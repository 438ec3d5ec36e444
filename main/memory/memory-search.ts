/** How memories are found in one or several memory files: by their words, and by their meaning where there is a model. */
import type { DatabaseSync } from 'node:sqlite'
import type { MemoryEntry, MemoryScope, ScopeInstance } from '../../window-bridge/memory.ts'
import type { StoredVectors } from './embedding/stored-vectors.ts'
import type { Match } from './embedding/vector-table.ts'
import type { MemoryFile } from './memory-file.ts'
import { ENTRY_COLUMNS, exceptKeys, type MemoryRow, rowToEntry } from './memory-rows.ts'
import { LEDGER_KEYS, SEARCH_EXCLUDED_TAGS } from './memory-tags.ts'
import { unspacedWordsOf } from './notes/shared-words.ts'

/** A lower rank is the better hit, in both kinds of search. */
export type MemorySearchResult = { entry: MemoryEntry; rank: number }

export type MemorySearchOptions = {
  /** Only together: the one file to search. */
  scope?: MemoryScope
  scopeId?: string
  accessibleScopes?: ScopeInstance[]
  limit?: number
  /** Each must occur within the tags of a hit. */
  tags?: string[]
  /** Leaves out the memories whose keys begin so. */
  withoutKeys?: string[]
}

/** The time for a search grows with their square: a pasted article would hold up the app for minutes. */
const MAX_WORDS = 200
/** The words that are looked for where any word counts. The longest ones say most about a text. */
const MAX_TELLING_WORDS = 30
const MAX_WORD_LENGTH = 300 // a web address
/** How far into a memory its words are counted. */
const MAX_CHARACTERS_COUNTED = 100_000

const MIN_SIMILARITY = 0.3
const TEXT_WEIGHT = 0.3
const MEANING_WEIGHT = 0.7

type Filter = Pick<MemorySearchOptions, 'tags' | 'withoutKeys'> & { limit: number; now: number }
type TextHit = MemorySearchResult & {
  row: number
  file: MemoryFile
  /** How much of what was asked for it holds, at most 1. */
  share: number
}

/**
 * An agent that works by the clock has thousands of runs that say much the same. Whatever is asked for, they would take all
 * places, so beside other memories they get a quarter.
 */
export function searchBesideRuns(
  filter: Filter,
  search: (filter: Filter) => MemorySearchResult[],
): MemorySearchResult[] {
  const { withoutKeys = [], limit } = filter
  const found = search(filter)
  const runs = found.filter(({ entry }) => LEDGER_KEYS.some((beginning) => entry.key.startsWith(beginning)))
  const most = Math.floor(limit / 4)
  if (runs.length <= most) return found
  const others = search({ ...filter, withoutKeys: [...withoutKeys, ...LEDGER_KEYS] })
  if (others.length === 0) return found
  return [...others.slice(0, limit - most), ...runs.slice(0, most)].sort((a, b) => a.rank - b.rank)
}

/** `query` is an FTS5 expression; throws when it is none. */
export function searchWords(files: MemoryFile[], query: string, filter: Filter): TextHit[] {
  if ((query.match(/[\p{L}\p{N}]+/gu)?.length ?? 0) > MAX_WORDS) throw new Error('too many words for one search')
  return findMatches(files, query, filter)
}

/**
 * Takes what people write. Where no memory holds all of the words, or where the text is no FTS5 expression, any of them
 * counts.
 */
export function searchText(files: MemoryFile[], query: string, filter: Filter): TextHit[] {
  const hits = searchExpression(files, query, filter)
  if (hits.length > 0) return hits
  const words = query.replace(/["\0]|['’]s\b/g, '').split(/[\s、。，！？；：]+/) // "Ann's" would not find "Ann"
  const distinct = [...new Set(words)].filter((word) => /[\p{L}\p{N}]/u.test(word) && word.length <= MAX_WORD_LENGTH)
  if (distinct.length === 0) return []
  const telling = distinct.sort((a, b) => b.length - a.length).slice(0, MAX_TELLING_WORDS)
  const anyWord = findMatches(files, telling.map((word) => `"${word}"`).join(' OR '), filter, true)
  return anyWord.map((hit) => ({ ...hit, share: shareHeld(telling, hit.entry) }))
}

/** At least one word, since the index also finds "café" by "cafe". */
function shareHeld(words: string[], { key, value, tags }: MemoryEntry): number {
  const held = new Set(tokensOf([key, ...(tags ?? []), value].join(' ').slice(0, MAX_CHARACTERS_COUNTED)))
  const count = words.filter((word) => tokensOf(word).every((token) => held.has(token))).length
  return Math.max(1, count) / words.length
}

function tokensOf(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []
}

function searchExpression(...search: Parameters<typeof searchWords>): TextHit[] {
  try {
    return searchWords(...search)
  } catch {
    return []
  }
}

function findMatches(
  files: MemoryFile[],
  expression: string,
  filter: Filter,
  takesAnyWord = /\bOR\b/.test(expression),
): TextHit[] {
  const indexed = findIndexed(files, expression, filter)
  const known = new Set(indexed.map(({ entry }) => entry.id))
  const unspaced = findUnspaced(files, expression, filter, takesAnyWord)
  const hits = [...indexed, ...unspaced.filter(({ entry }) => !known.has(entry.id))]
  // Of "lives in Paris" and "lives in Lyon" the newer one comes first.
  return hits.sort((a, b) => a.rank - b.rank || b.entry.createdAt - a.entry.createdAt).slice(0, filter.limit)
}

function findIndexed(files: MemoryFile[], expression: string, filter: Filter): TextHit[] {
  const { condition, values } = findable(filter, 'memories_fts.rowid')
  return files.flatMap((file) => {
    const select = `SELECT ${ENTRY_COLUMNS}, memories.rowid AS row, memories_fts.rank AS rank
      FROM memories_fts JOIN memories ON memories.rowid = memories_fts.rowid
      WHERE memories_fts MATCH ? AND ${condition} ORDER BY memories_fts.rank LIMIT ?`
    const rows = file.use((db) => db.prepare(select).all(expression, ...values, filter.limit))
    return (rows as (MemoryRow & { row: number; rank: number })[]).map((row) => ({
      entry: rowToEntry(row),
      rank: row.rank,
      row: row.row,
      file,
      share: 1,
    }))
  })
}

/**
 * To the index, a whole Chinese or Thai sentence is one word that nobody asks for. So the texts themselves are looked through
 * for the words asked for, of which the rare ones count more. Those of agents' runs are left out, or it would take seconds.
 */
function findUnspaced(files: MemoryFile[], query: string, filter: Filter, takesAnyWord: boolean): TextHit[] {
  const words = unspacedWordsOf(query)
  if (words.length === 0) return []
  const least = takesAnyWord ? 1 : words.length
  const withoutKeys = [...(filter.withoutKeys ?? []), ...LEDGER_KEYS]
  const { condition, values } = findable({ ...filter, withoutKeys })
  const select = `SELECT rowid AS row, concat_ws(' ', key, value, tags) AS text FROM memories WHERE ${condition}`
  const found = files.flatMap((file) =>
    file.use((db) => {
      const memories = db.prepare(select).iterate(...values) as Iterable<{ row: number; text: string }>
      const holding = Iterator.from(memories).map(({ row, text }) => ({
        file,
        row,
        words: words.filter((word) => text.includes(word)),
      }))
      return [...holding.filter((memory) => memory.words.length >= least)]
    }),
  )
  const holders = Map.groupBy(
    found.flatMap((memory) => memory.words),
    (word) => word,
  )
  const weightOf = (word: string) => Math.log(1 + found.length / holders.get(word)!.length)
  return found
    .map((memory) => ({ ...memory, rank: -memory.words.reduce((sum, word) => sum + weightOf(word), 0) }))
    .sort((a, b) => a.rank - b.rank)
    .slice(0, filter.limit)
    .map(({ file, row, rank }) => ({ entry: readEntry(file.db, row), rank, row, file, share: 1 }))
}

function readEntry(db: DatabaseSync, row: number): MemoryEntry {
  return rowToEntry(db.prepare(`SELECT ${ENTRY_COLUMNS} FROM memories WHERE rowid = ?`).get(row) as MemoryRow)
}

/** Weighs the hits of both kinds of search against each other. The vectors of the files must be in step with them. */
export function searchMeaning(files: MemoryFile[], vector: Float32Array, textHits: TextHit[], filter: Filter) {
  const scores = new Map<string, { entry: MemoryEntry; score: number }>()
  const strongest = Math.abs(textHits[0]?.rank ?? 0) || 1
  for (const { entry, rank, row, file, share } of textHits) {
    const similarity = file.vectors.similarity(row, vector)
    const meaning = similarity >= MIN_SIMILARITY ? similarity : 0
    const words = (share * Math.abs(rank)) / strongest
    scores.set(entry.id, { entry, score: TEXT_WEIGHT * words + MEANING_WEIGHT * meaning })
  }
  for (const { db, vectors } of files) {
    for (const { row, similarity } of nearestFindable(db, vectors, vector, filter)) {
      const entry = readEntry(db, row)
      if (!scores.has(entry.id)) scores.set(entry.id, { entry, score: MEANING_WEIGHT * similarity })
    }
  }
  const best = [...scores.values()].sort((a, b) => b.score - a.score).slice(0, filter.limit)
  return best.map(({ entry, score }): MemorySearchResult => ({ entry, rank: -score }))
}

/** Which rows may be found is asked for the nearest ones only, and for more of them until there are enough. */
function nearestFindable(db: DatabaseSync, vectors: StoredVectors, vector: Float32Array, filter: Filter): Match[] {
  const { condition, values } = findable(filter)
  const select = db.prepare(
    `SELECT rowid AS row FROM memories WHERE rowid IN (SELECT value FROM json_each(?)) AND ${condition}`,
  )
  for (let count = filter.limit * 2; ; count *= 8) {
    const nearest = vectors.nearest(vector, MIN_SIMILARITY, count)
    const rows = select.all(JSON.stringify(nearest.map(({ row }) => row)), ...values) as { row: number }[]
    const allowed = new Set(rows.map(({ row }) => row))
    if (allowed.size >= filter.limit || nearest.length < count) {
      return nearest.filter(({ row }) => allowed.has(row)).slice(0, filter.limit)
    }
  }
}

/** `rowid` is where that number is known first, so that no more rows are looked at than needed. */
function findable({ tags = [], withoutKeys = [], now }: Filter, rowid = 'memories.rowid') {
  const others = exceptKeys(withoutKeys, rowid)
  const hidden = tags.length > 0 ? [] : SEARCH_EXCLUDED_TAGS // who asks for tags also finds these
  const conditions = [
    others.condition,
    '(memories.expires_at IS NULL OR memories.expires_at > ?)',
    ...tags.map(() => 'instr(memories.tags, ?) > 0'),
    ...hidden.map(() => "instr(ifnull(memories.tags, ''), ?) = 0"),
  ]
  return { condition: conditions.join(' AND '), values: [...others.values, now, ...tags, ...hidden] }
}
