/** Looks for weak spots in one memory file. This takes long for many memories, so it runs in a thread of its own. */
import { parentPort, workerData } from 'node:worker_threads'
import type { MemoryLintItem, MemoryLintReport } from '../../../window-bridge/memory.ts'
import { decodeVector, openMemoryDatabase, slugify } from '../../memory/index.ts'
import { findNearDuplicates } from './near-duplicates.ts'

export type LintTask = {
  path: string
  now: number
  /** Infinity: no memory is ever stale. */
  staleThresholdMs: number
}
export type Weaknesses = Omit<MemoryLintReport, 'note' | 'timeMs'>

/**
 * The embedding stays unknown until decodeVector has read it.
 */
type StoredMemory = { key: string; updated_at: number; embedding: unknown }
type Memory = { item: MemoryLintItem; vector: Float32Array | null }
type StoredLink = { source_id: string; target_title: string; target_id: string | null }

const DAY_MS = 86_400_000
const DUPLICATE_SIMILARITY = 0.92
const MAX_DUPLICATES = 100

/**
 * The work starts as soon as the module is loaded. It must stay below the constants: functions are
 * hoisted, but the limits above could not be read yet if this ran earlier.
 */
const { path, now, staleThresholdMs } = workerData as LintTask
parentPort!.postMessage(findWeaknesses())

function findWeaknesses(): Weaknesses {
  const { memories, links } = readFile()
  const items = memories.map(({ item }) => item)
  // A memory without a vector cannot be compared, but it still counts for links and age.
  const vectors = memories.flatMap(({ item, vector }) => (vector ? [{ item, vector }] : []))
  return {
    ...checkLinks(items, links),
    stale: findStale(items),
    duplicates: findNearDuplicates(vectors, DUPLICATE_SIMILARITY, MAX_DUPLICATES),
  }
}

/** The file is closed again before the long part begins. */
function readFile() {
  const db = openMemoryDatabase(path)
  try {
    // Rows are decoded one by one as they are read. The fixed order matters later, when equally
    // similar pairs keep the order of their memories.
    const rows = db.prepare('SELECT key, updated_at, embedding FROM memories ORDER BY rowid').iterate()
    return {
      memories: Array.from(rows as Iterable<StoredMemory>, toMemory),
      links: db.prepare('SELECT source_id, target_title, target_id FROM edges').all() as StoredLink[],
    }
  } finally {
    db.close()
  }
}

function toMemory({ key, updated_at, embedding }: StoredMemory): Memory {
  return { item: { key, title: key, updatedAt: updated_at }, vector: decodeVector(embedding) }
}

/** A link may wait for a memory that is there: it counts by its title, or by the key that is made of the title. */
function checkLinks(items: MemoryLintItem[], links: StoredLink[]) {
  const keys = new Set(items.map(({ key }) => key))
  const linked = new Set<string>()
  const open: StoredLink[] = []
  for (const link of links) {
    const { source_id, target_title, target_id } = link
    // A stored id is taken as it is. Without one, "Acme Corp" is looked up as written and then as
    // its slug, so a memory with the key "acme-corp" is found.
    const target = target_id ?? [target_title, slugify(target_title)].find((key) => keys.has(key))
    // The source counts as linked even if its target is nowhere, so such a memory is no orphan.
    linked.add(source_id)
    if (target === undefined) open.push(link)
    else linked.add(target)
  }
  // Gives each unresolved link the number of open links with the same title, so that the most
  // wanted titles come first.
  const linksByTitle = Map.groupBy(open, ({ target_title }) => target_title)
  return {
    orphans: items.filter(({ key }) => !linked.has(key)).sort((a, b) => b.updatedAt - a.updatedAt),
    unresolved: open
      .map(({ source_id, target_title }) => ({
        source: source_id,
        targetTitle: target_title,
        sourceCount: linksByTitle.get(target_title)!.length,
      }))
      .sort(
        (a, b) =>
          b.sourceCount - a.sourceCount ||
          compareTexts(a.targetTitle, b.targetTitle) ||
          compareTexts(a.source, b.source),
      ),
  }
}

/**
 * Oldest first. The limit itself is not stale yet: at 90 days, a memory has to be at least one
 * millisecond older, and its age is then rounded down to 90. With a threshold of Infinity the
 * border is -Infinity, which no time falls below.
 */
function findStale(items: MemoryLintItem[]) {
  return items
    .filter(({ updatedAt }) => updatedAt < now - staleThresholdMs)
    .sort((a, b) => a.updatedAt - b.updatedAt)
    .map((item) => ({ ...item, daysOld: Math.floor((now - item.updatedAt) / DAY_MS) }))
}

/**
 * Compares by code units and not by locale, so the order is the same on every computer.
 */
function compareTexts(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
