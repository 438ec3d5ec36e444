/**
 * The database and the vectors of one orb, in a process of their own: a query that a model got wrong may have no end, and only
 * the end of its process stops it.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { ByteLines } from '../../byte-lines.ts'
import { confineToFile, prepareOnlyStatement } from '../../sql-guard.cjs'
import { type OrbDataCall, type OrbDataReply, readLine, type VectorRow, writeLine } from './orb-data-lines.ts'

/** Of values in the rows. An answer is held whole, also by the app. */
const MAX_ANSWER_BYTES = 50_000_000
/** A longer list goes as the bytes of its JSON, which cross to the page while the app does other things. */
const MAX_LIST_BYTES = 500_000

/**
 * The app passes the orb's folder as the only argument. Creating it again does no harm when it is
 * there already.
 */
const [folder = ''] = process.argv.slice(2)
mkdirSync(folder, { recursive: true })

/**
 * Each opens with the first call that needs it and then stays open until the process ends. An orb
 * that only searches vectors gets no data.db.
 */
let database: DatabaseSync | undefined
let vectors: DatabaseSync | undefined

const lines = new ByteLines()
// A chunk can end in the middle of a message, so one ByteLines serves the whole stream. Calls run
// one after the other, and a long query holds up those behind it.
process.stdin.on('data', (bytes) => {
  for (const line of lines.add(bytes)) answer(readLine<OrbDataCall>(line))
})

function answer({ id, method, args }: OrbDataCall) {
  let reply: OrbDataReply
  try {
    // Also a failure here becomes a reply with the same id, so one bad call fails alone and the
    // process goes on. METHODS stands further down, which works because no data arrives before the
    // module has run.
    reply = { id, result: METHODS[method](...(args as [never, never, never])) }
  } catch (error) {
    reply = { id, error: error instanceof Error ? error.message : String(error) }
  }
  process.stdout.write(writeLine(reply))
}

const METHODS = {
  query(sql: string, params: SQLInputValue[]) {
    const rows: object[] = []
    let bytes = 0
    // Rows are taken one by one, so a query without an end stops at the row that crosses the limit
    // instead of filling the memory.
    for (const row of prepare(sql).iterate(...params)) {
      bytes += sizeOf(row)
      if (bytes > MAX_ANSWER_BYTES) throw new Error('The answer is too large')
      rows.push(row)
    }
    // The caller gets either a list or the bytes of its JSON and must tell them apart. Rows with
    // bytes stay a list at any size, because JSON would turn a Uint8Array into an object with
    // numbered keys.
    return bytes > MAX_LIST_BYTES && !rows.some(holdsBytes) ? new TextEncoder().encode(JSON.stringify(rows)) : rows
  },
  run(sql: string, params: SQLInputValue[]) {
    const { changes, lastInsertRowid } = prepare(sql).run(...params)
    return { changes: Number(changes), lastInsertRowid: Number(lastInsertRowid) }
  },
  exec(sql: string) {
    openDatabase().exec(sql)
    return { success: true }
  },
  addVectors,
  searchVectors,
}
export type OrbDataMethod = keyof typeof METHODS

function openDatabase(): DatabaseSync {
  database ??= open(join(folder, 'data.db'))
  return database
}

function open(path: string): DatabaseSync {
  const opened = new DatabaseSync(path, { timeout: 5_000 })
  // SQLite keeps foreign_keys per connection, so it is set at each opening.
  opened.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON')
  confineToFile(opened)
  return opened
}

function sizeOf(row: object): number {
  // An estimate: 50 for the row, the length of texts and bytes, and 8 for what has no length, such
  // as numbers and null. { id: 7, name: 'Anna' } counts 50 + 8 + 4 = 62.
  return Object.values(row).reduce((sum, value) => sum + (value?.length ?? 8), 50)
}

function holdsBytes(row: object): boolean {
  return Object.values(row).some((value) => value instanceof Uint8Array)
}

function prepare(sql: string) {
  const statement = prepareOnlyStatement(openDatabase(), sql)
  // Named values that the statement doesn't use are ignored instead of failing the call.
  statement.setAllowUnknownNamedParameters(true)
  return statement
}

function openVectors(): DatabaseSync {
  if (vectors) return vectors
  mkdirSync(join(folder, 'vectors'), { recursive: true })
  vectors = open(join(folder, 'vectors', 'vectors.db'))
  vectors.exec('CREATE TABLE IF NOT EXISTS vectors (collection TEXT, id TEXT, text TEXT, metadata TEXT, vector BLOB)')
  vectors.exec('CREATE INDEX IF NOT EXISTS by_collection ON vectors (collection)')
  return vectors
}

function addVectors(table: string, rows: VectorRow[]): null {
  const store = openVectors()
  const insert = store.prepare('INSERT INTO vectors VALUES (?, ?, ?, ?, ?)')
  // All rows go in or none: when the third fails, the first two are taken back. Ids aren't unique
  // here, so adding a row again stores it twice.
  store.exec('BEGIN')
  try {
    for (const { id, text, metadata, vector } of rows) {
      // Four bytes for each number, so 384 numbers take 1,536 bytes. distanceOf later compares
      // these rounded values.
      insert.run(table, id, text, JSON.stringify(metadata ?? {}), Buffer.from(Float32Array.from(vector).buffer))
    }
    store.exec('COMMIT')
  } catch (error) {
    store.exec('ROLLBACK')
    throw error
  }
  return null
}

/** Looks at all of them: an orb has thousands, not millions. */
function searchVectors(table: string, wanted: number[], count: number) {
  const nearest: { rowid: number; distance: number }[] = []
  const rows = openVectors().prepare('SELECT rowid, vector FROM vectors WHERE collection = ?').iterate(table)
  let isKnown = false
  for (const { rowid, vector } of rows as Iterable<{ rowid: number; vector: Uint8Array }>) {
    isKnown = true
    // The copy gives the numbers a buffer of their own that starts at zero. The bytes from the
    // database could lie anywhere in a larger one.
    const distance = distanceOf(new Float32Array(new Uint8Array(vector).buffer), wanted)
    if (nearest.length >= count && distance >= (nearest.at(-1)?.distance ?? 0)) continue
    // The list stays sorted, nearest first, and never keeps more than count. With 0.2 and 0.5 held
    // and a count of 2, a distance of 0.3 goes in between and 0.5 drops out.
    const at = nearest.findIndex((row) => row.distance > distance)
    nearest.splice(at === -1 ? nearest.length : at, 0, { rowid, distance })
    if (nearest.length > count) nearest.pop()
  }
  // A collection exists only through its rows, so one to which an empty list was added is unknown
  // too.
  if (!isKnown) throw new Error(`Table '${table}' was not found`)
  // Texts and metadata are read only for the rows that won, which keeps the pass over all vectors
  // light.
  const read = openVectors().prepare('SELECT id, text, metadata, vector FROM vectors WHERE rowid = ?')
  return nearest.map(({ rowid, distance }) => {
    const { id, text, metadata, vector } = read.get(rowid) as Record<string, string> & { vector: Uint8Array }
    const numbers = Array.from(new Float32Array(new Uint8Array(vector).buffer))
    return { id, text, vector: numbers, metadata: JSON.parse(metadata!), _distance: distance }
  })
}

/**
 * The straight-line distance: [0, 0] and [3, 4] are 5 apart. One stored vector of another length
 * fails the whole search.
 */
function distanceOf(vector: Float32Array, wanted: number[]): number {
  if (vector.length !== wanted.length)
    throw new Error(`The vectors have ${vector.length} numbers, not ${wanted.length}`)
  let sum = 0
  for (let index = 0; index < vector.length; index++) sum += (vector[index]! - wanted[index]!) ** 2
  return Math.sqrt(sum)
}
