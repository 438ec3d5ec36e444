/*
 * Sets the memory store beside bare yardsticks: plain SQL, one loop over the vectors, a look at
 * the files. The random vectors are both stored as embeddings and scanned by hand, so both sides
 * search the same data. The searches run before the writes, which add rows to the searched
 * database. Notes and links get folders of their own beside it, and all of it goes with the
 * temporary folder at the end.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { FileMemory, MemoryService, MemorySync } from '../main/memory/index.ts'
import { synthesizeCrossRefEdges } from '../main/memory/sweeps/cross-references.ts'
import { findKeywords } from '../main/memory/sweeps/keywords.ts'
import { type Figure, timeInTurns } from './figure.ts'

const MEMORIES = 100_000
const NOTES = 5_000
const DIMENSIONS = 384
const ROUNDS = 30
const SUBJECTS = ['taxes', 'piano', 'garden', 'Lisbon', 'invoice', 'dentist', 'budget', 'holiday']
const inUser = { scope: 'user', scopeId: 'user' } as const

export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvio-bench-'))
  const vectors = randomVectors()
  // A copy of the first vector, so the query is the embedding of memory 0, and its nearest
  // neighbour is known: itself.
  const query = vectors.slice(0, DIMENSIONS)
  const memories = new MemoryService({
    baseDir: folder,
    // Whatever the text, the answer is this one vector, so no model's time gets into the figures.
    embedFn: async () => Array.from(query),
    now: Date.now,
    log: console.log,
  })
  try {
    fill(memories, vectors)
    const words = await searchByWords(memories)
    const meaning = await searchByMeaning(memories, vectors, query)
    const crossReferences = [await crossReference(folder, 1_000), await crossReference(folder, MEMORIES)]
    return [words, ...meaning, await write(memories), await searchNotes(folder), ...crossReferences]
  } finally {
    memories.closeAll()
    rmSync(folder, { recursive: true })
  }
}

async function searchByWords(memories: MemoryService): Promise<Figure> {
  // Prepared once, outside the timing. Of the filled sentences about 8,200 hold both words, as 42
  // of the 512 combinations of subjects do, and all of them are ranked for the 20 returned.
  const bare = memories.getDb('user', 'user').prepare(
    `SELECT memories.key, memories.value, memories_fts.rank FROM memories_fts JOIN memories ON memories.rowid = memories_fts.rowid
     WHERE memories_fts MATCH ? ORDER BY memories_fts.rank LIMIT 20`,
  )
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS,
    () => memories.ftsSearch('taxes AND garden', inUser),
    () => bare.all('taxes AND garden'),
  )
  return {
    figure: `search by words among ${MEMORIES} memories`,
    measured: measured!,
    yardstick: 'the bare SQL query',
    yardstickMeasured: yardstickMeasured!,
  }
}

async function searchByMeaning(memories: MemoryService, vectors: Float32Array, query: Float32Array): Promise<Figure[]> {
  const search = () => memories.semanticSearchImpl('piano invoice Lisbon', inUser)
  // Resident memory rather than the heap, because typed arrays and SQLite keep theirs outside it.
  // The first search must lie between the two readings: what an earlier one left in memory would
  // not show as growth. The yardstick is 100,000 × 384 × 4 bytes, shown as 154 MB.
  const usedBefore = process.memoryUsage.rss()
  await search()
  const used = process.memoryUsage.rss() - usedBefore

  const [measured, yardstickMeasured] = await timeInTurns(ROUNDS, search, () => nearest(vectors, query))
  return [
    {
      figure: `search by meaning among ${MEMORIES} memories`,
      measured: measured!,
      yardstick: 'one pass over their vectors',
      yardstickMeasured: yardstickMeasured!,
    },
    {
      figure: 'memory used by it',
      measured: megabytes(used),
      yardstick: 'the vectors themselves',
      yardstickMeasured: megabytes(vectors.byteLength),
    },
  ]
}

async function write(memories: MemoryService): Promise<Figure> {
  const bare = memories.getDb('user', 'user').prepare(
    `INSERT INTO memories (id, key, value, scope, scope_id, created_by, created_at, updated_at)
     VALUES (?1, ?1, ?2, 'user', 'user', 'bench', 1, 1)`,
  )
  // Shared by both writers, so no number makes two keys. The key takes the number before the step
  // and the text the one after it: 'written 0' carries the sentence of 1.
  let count = 0
  const [measured, yardstickMeasured] = await timeInTurns(
    300,
    () => memories.set('user', 'user', `written ${count++}`, sentence(count), { createdBy: 'bench' }),
    () => bare.run(`bare ${count++}`, sentence(count)),
  )
  return {
    figure: `a memory written beside ${MEMORIES} others`,
    measured: measured!,
    yardstick: 'the bare insert',
    yardstickMeasured: yardstickMeasured!,
  }
}

/** As the main chat does at each prompt; every answer adds a note. */
async function searchNotes(folder: string): Promise<Figure> {
  const dir = join(folder, 'notes')
  const common = { now: Date.now, log: console.log }
  // Made before the loop, which writes into the folder without creating it.
  const notes = new FileMemory({ dir, memorySync: new MemorySync(common), ...common })
  for (let number = 0; number < NOTES; number++) {
    // The quotes are needed because each sentence holds a colon and a space, which would break a
    // bare YAML value.
    const header = `name: "${sentence(number).slice(0, 60)}"\ndescription: Main chat exchange\ntype: user`
    writeFileSync(join(dir, `${number}.md`), `---\n${header}\n---\n\n${sentence(number).repeat(25)}`)
  }
  const [measured, yardstickMeasured] = await timeInTurns(
    ROUNDS,
    () => notes.buildRecallContext('What did I say about the dentist in Lisbon?'),
    () => readdirSync(dir).map((name) => statSync(join(dir, name))),
  )
  return {
    figure: `search among ${NOTES} notes`,
    measured: measured!,
    yardstick: 'a look at their files',
    yardstickMeasured: yardstickMeasured!,
  }
}

/** As after every fifth run of an agent. */
async function crossReference(folder: string, count: number): Promise<Figure> {
  const memories = new MemoryService({ baseDir: join(folder, `linked ${count}`), now: Date.now, log: console.log })
  const db = memories.getDb('user', 'user')
  const insert = db.prepare(
    `INSERT INTO memories (id, key, value, scope, scope_id, created_by, created_at, updated_at)
     VALUES (?1, ?1, ?2, 'user', 'user', 'bench', 1, 1)`,
  )
  // One transaction for all rows; without it SQLite would commit each insert by itself.
  db.exec('BEGIN')
  for (let number = 0; number < count; number++) insert.run(`memory ${number}`, randomWords(60))
  db.exec('COMMIT')
  const read = db.prepare('SELECT value FROM memories')
  const [measured, yardstickMeasured] = await timeInTurns(
    3,
    () => synthesizeCrossRefEdges({ service: memories, ...inUser, maxPairs: 50 }),
    () => Array.from(read.iterate(), ({ value }) => findKeywords(value as string).size),
  )
  memories.closeAll()
  return {
    figure: `links found among ${count} memories`,
    measured: measured!,
    yardstick: 'collecting their keywords once',
    yardstickMeasured: yardstickMeasured!,
  }
}

/** Some words stand nearly everywhere, and most are rare. */
function randomWords(count: number): string {
  // Cubing pulls the draws towards 0: half of them fall below 6,250, and 0 itself is in about four
  // of five memories of 60 words. Base 26 uses 0–9 and a–p, so turning digits into q–z leaves only
  // letters and keeps the words distinct: 27 is '11' and becomes 'wordrr'.
  const word = () =>
    Math.floor(50_000 * Math.random() ** 3)
      .toString(26)
      .replace(/\d/g, (digit) => 'qrstuvwxyz'[+digit]!)
  return Array.from({ length: count }, () => `word${word()}`).join(' ')
}

/**
 * With vectors of length 1 the product is the cosine, so the search can start from -1; equal
 * products keep the earlier place. Dividing the start by the dimensions gives the number of the
 * vector: 768 / 384 = 2.
 */
function nearest(vectors: Float32Array, query: Float32Array): number {
  let best = -1
  let place = 0
  for (let start = 0; start < vectors.length; start += DIMENSIONS) {
    let product = 0
    for (let index = 0; index < DIMENSIONS; index++) product += query[index]! * vectors[start + index]!
    if (product <= best) continue
    best = product
    place = start
  }
  return place / DIMENSIONS
}

/** Of length 1, and a tenth of them near each other, as texts about one subject are. */
function randomVectors(): Float32Array {
  const vectors = new Float32Array(MEMORIES * DIMENSIONS)
  for (let start = 0; start < vectors.length; start += DIMENSIONS) {
    const vector = vectors.subarray(start, start + DIMENSIONS)
    // Vectors 0, 10, 20 and so on get 0.4 added to each component, which gives them a common
    // direction: two of them have a cosine of about 0.66, other pairs about 0. The query is vector
    // 0, so it belongs to this group of 10,000.
    const shared = start % (10 * DIMENSIONS) === 0 ? 0.4 : 0
    let squares = 0
    for (let index = 0; index < DIMENSIONS; index++) {
      vector[index] = Math.random() - 0.5 + shared
      squares += vector[index]! ** 2
    }
    for (let index = 0; index < DIMENSIONS; index++) vector[index]! /= Math.sqrt(squares)
  }
  return vectors
}

function fill(memories: MemoryService, vectors: Float32Array) {
  const db = memories.getDb('user', 'user')
  const insert = db.prepare(
    `INSERT INTO memories (id, key, value, scope, scope_id, created_by, created_at, updated_at, embedding)
     VALUES (?1, ?1, ?2, 'user', 'user', 'bench', ?3, ?3, ?4)`,
  )
  db.exec('BEGIN')
  for (let number = 0; number < MEMORIES; number++) {
    // A view of the vector's 1,536 bytes, not a copy; that of memory 2 starts at byte 3,072.
    const vector = new Uint8Array(vectors.buffer, number * DIMENSIONS * 4, DIMENSIONS * 4)
    insert.run(`memory ${number}`, sentence(number), number, vector)
  }
  db.exec('COMMIT')
}

/**
 * The number read in base 8 picks the subjects, lowest digit first: 10 gives garden, piano and
 * taxes. The mix repeats after 512 numbers.
 */
function sentence(number: number): string {
  const subject = (step: number) => SUBJECTS[Math.floor(number / step) % SUBJECTS.length]
  return `Note ${number}: the user spoke about ${subject(1)}, ${subject(8)} and ${subject(64)}, and wants to come back to it.`
}

function megabytes(bytes: number): string {
  return `${Math.round(bytes / 1e6)} MB`
}
