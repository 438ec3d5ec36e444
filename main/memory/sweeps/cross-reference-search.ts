/**
 * Finds memories that speak of the same things and are not linked yet. That takes seconds for many of them, so it runs in a
 * thread of its own, which hands over a part of what it found and goes on when the app asks for more.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import type { ScopeInstance } from '../../../window-bridge/memory.ts'
import { openMemoryDatabase } from '../schema.ts'
import { slugify } from '../slug.ts'
import { findCoOccurrences } from './co-occurrences.ts'
import { findKeywords } from './keywords.ts'
import { Numbering } from './numbering.ts'

export type CrossReferenceSearch = { files: (ScopeInstance & { path: string })[]; now: number; maxPairs: number }
export type CrossReference = { source: MemoryName; target: MemoryName; shared: string[]; crossScope: boolean }
type MemoryName = ScopeInstance & { key: string }

/** `key` and `keywords` are numbers. */
type Memory = { file: ScopeFile; key: number; keywords: Uint32Array }
type StoredMemory = { key: string; value: string }
type StoredLink = { source_id: string; target_title: string; target_id: string | null }

const LINKS_AT_ONCE = 500
/** Ledgers have their fixed sentences in common, and the others are too many and too long. */
const KEYS_LEFT_OUT = ['transcript:', 'playbook:', 'research-ledger:', 'continuity-ledger:']

const { files, now, maxPairs } = workerData as CrossReferenceSearch
const keys = new Numbering()
const vocabulary = new Numbering()

/** What a link has to be compared with. */
class ScopeFile {
  readonly instance: ScopeInstance
  readonly #keys = new Set<number>()
  readonly #links = new Set<number>()

  constructor({ scope, scopeId }: ScopeInstance) {
    this.instance = { scope, scopeId }
  }

  addKey(key: number) {
    this.#keys.add(key)
  }

  has(key: number): boolean {
    return this.#keys.has(key)
  }

  addLink(source: number, target: number) {
    this.#links.add(nameLink(source, target))
  }

  links(source: number, target: number): boolean {
    return this.#links.has(nameLink(source, target))
  }
}

/** One number takes a tenth of the room of two in an object. */
function nameLink(source: number, target: number): number {
  return source * 2 ** 26 + target
}

let part: CrossReference[] = []
for (const link of findCrossReferences(files.flatMap(readFile))) {
  part.push(link)
  if (part.length < LINKS_AT_ONCE) continue
  await handOver(part)
  part = []
}
if (part.length > 0) await handOver(part)
parentPort!.postMessage(null)

async function handOver(links: CrossReference[]) {
  parentPort!.postMessage(links)
  await once(parentPort!, 'message')
}

function* findCrossReferences(memories: Memory[]): Generator<CrossReference> {
  const texts = memories.map(({ keywords }) => keywords)
  let created = 0
  for (const [first, second] of findCoOccurrences(texts, vocabulary.size)) {
    if (created === maxPairs) return
    const source = memories[first]!
    const target = memories[second]!
    if (!mayLink(source, target)) continue
    source.file.addLink(source.key, target.key)
    created++
    const words = new Set(target.keywords)
    yield {
      source: nameMemory(source),
      target: nameMemory(target),
      shared: Array.from(
        source.keywords.filter((word) => words.has(word)),
        (word) => vocabulary.nameOf(word),
      ),
      crossScope: source.file !== target.file,
    }
  }
}

function mayLink(source: Memory, target: Memory): boolean {
  // Links lead to keys, and a key means the memory in the same file first.
  if (source.file !== target.file && source.file.has(target.key)) return false
  return !source.file.links(source.key, target.key) && !target.file.links(target.key, source.key)
}

function nameMemory({ file, key }: Memory): MemoryName {
  return { ...file.instance, key: keys.nameOf(key) }
}

function readFile({ path, ...instance }: CrossReferenceSearch['files'][number]): Memory[] {
  if (!existsSync(path)) return [] // its agent was deleted meanwhile
  const db = openMemoryDatabase(path)
  try {
    const file = new ScopeFile(instance)
    const links = db.prepare('SELECT source_id, target_title, target_id FROM edges').iterate()
    for (const { source_id, target_title, target_id } of links as Iterable<StoredLink>) {
      for (const target of [target_title, target_id ?? slugify(target_title)]) {
        file.addLink(keys.numberOf(source_id), keys.numberOf(target))
      }
    }
    const memories = db.prepare(
      `SELECT key, value FROM memories WHERE (expires_at IS NULL OR expires_at > ?)
       AND (tags IS NULL OR instr(tags, 'transcript') = 0) ORDER BY rowid`,
    )
    return Array.from(memories.iterate(now) as Iterable<StoredMemory>, (memory) => toMemory(file, memory)).filter(
      ({ keywords }) => keywords.length > 1,
    )
  } finally {
    db.close()
  }
}

function toMemory(file: ScopeFile, { key, value }: StoredMemory): Memory {
  const isLeftOut = KEYS_LEFT_OUT.some((start) => key.startsWith(start))
  const keywords = isLeftOut ? [] : findKeywords(value)
  const memory = {
    file,
    key: keys.numberOf(key),
    keywords: Uint32Array.from(keywords, (word) => vocabulary.numberOf(word)),
  }
  file.addKey(memory.key)
  return memory
}
