/**
 * One SQLite file of an account. Every store reaches its tables through `use`, and then need not care when the file is
 * damaged, or when a backup is put in its place while the app runs.
 */
import { existsSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { errorMessage } from '../window-bridge/result.ts'
import { inTransaction } from './in-transaction.ts'

const LOCK_TIMEOUT_MS = 5_000
/** A database consists of up to three files. */
const ENDINGS = ['', '-wal', '-shm']

type Dependencies = {
  /** Called at each opening, so that the file may follow the signed-in account. */
  locate: () => string
  /**
   * Brings the file to the form that the store expects; runs at each opening. Tables keep their `rowid`, by which they are
   * read when they are damaged.
   */
  createTables: (db: DatabaseSync) => void
  /** Makes good what a damaged file has lost, where that stands elsewhere too. */
  refill?: () => void
  /** How long a call, and with it the whole app, waits while another program writes. */
  lockTimeoutMs?: number
  log: (message: string) => void
}

type OpenFile = { db: DatabaseSync; path: string; inodes: (number | undefined)[] }

export class DatabaseFile {
  readonly #dependencies: Dependencies
  #openFile: OpenFile | undefined
  #isRecovering = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** When the file turns out to be damaged, `work` runs once more, on what could be saved of it. */
  use<Value>(work: (db: DatabaseSync) => Value): Value {
    const db = this.open()
    try {
      return work(db)
    } catch (error) {
      if (!isDamage(error) || db.isTransaction || this.#isRecovering) throw error
      this.#recover(this.#openFile!.path, error)
      return work(this.open())
    }
  }

  /** Does all of `work` or nothing. */
  change<Value>(work: (db: DatabaseSync) => Value): Value {
    return this.use((db) => inTransaction(db, () => work(db)))
  }

  /** Not to be kept: the next call may answer another connection. */
  open(): DatabaseSync {
    if (this.#openFile && isReplaced(this.#openFile)) {
      this.#dependencies.log(`[database] ${this.#openFile.path} was replaced and is opened anew`)
      this.#leaveReplacedFile(this.#openFile)
    }
    if (!this.#openFile) {
      const path = this.#dependencies.locate()
      mkdirSync(dirname(path), { recursive: true })
      try {
        this.#connect(path)
      } catch (error) {
        if (!isDamage(error) || this.#isRecovering) throw error
        this.#recover(path, error)
      }
    }
    return this.#openFile!.db
  }

  /** The next call opens the file of whichever account is mounted by then. */
  close(): void {
    const file = this.#openFile
    this.#openFile = undefined
    file?.db.close()
  }

  #connect(path: string): void {
    const db = this.#openDatabase(path)
    this.#openFile = { db, path, inodes: ENDINGS.map((ending) => inodeOf(path + ending)) }
  }

  #openDatabase(path: string): DatabaseSync {
    const db = new DatabaseSync(path, { timeout: this.#dependencies.lockTimeoutMs ?? LOCK_TIMEOUT_MS })
    try {
      // Much is saved while it streams, so a save does not wait for the disk. After a power cut the latest may be missing.
      db.exec('PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON')
      switchToWriteAheadLog(db)
      this.#dependencies.createTables(db)
      return db
    } catch (error) {
      db.close()
      throw error
    }
  }

  /** What our connection has left beside the file would be taken for the latest changes of the new one. */
  #leaveReplacedFile({ path, inodes }: OpenFile): void {
    this.close()
    for (const [index, ending] of ENDINGS.entries()) {
      if (ending && inodeOf(path + ending) === inodes[index]) rmSync(path + ending, { force: true })
    }
  }

  /** Puts a new file with all that can still be read in the place of the damaged one, which stays beside it. */
  #recover(path: string, damage: unknown): void {
    const { refill, log } = this.#dependencies
    const copy = `${path}.damaged-${Math.round(statSync(path).mtimeMs)}`
    log(`[database] saving what can be read, the damaged file stays as ${copy}: ${errorMessage(damage)}`)
    this.#isRecovering = true
    try {
      this.close()
      const rescued = this.#rescueRows(path)
      for (const ending of ENDINGS) if (existsSync(path + ending)) renameSync(path + ending, copy + ending)
      renameSync(rescued, path)
      this.#connect(path)
      refill?.()
    } finally {
      this.#isRecovering = false
    }
  }

  /** Answers the path of a new file. On a full disk there is none, and the damaged one stays in place for the next call. */
  #rescueRows(path: string): string {
    const rescued = `${path}.rescued`
    removeDatabase(rescued) // the app may have ended in the middle of it
    let db: DatabaseSync | undefined
    try {
      db = this.#openDatabase(rescued)
      copyReadableRows(path, db, this.#dependencies.log)
      db.close()
      return rescued
    } catch (error) {
      if (db?.isOpen) db.close()
      removeDatabase(rescued)
      throw error
    }
  }
}

/** The file stays in this mode. Of two that open a new file at once, one may find it locked, and needs nothing then. */
export function switchToWriteAheadLog(db: DatabaseSync): void {
  try {
    db.exec('PRAGMA journal_mode = WAL')
  } catch {
    // Any other failure comes back with the first table.
  }
}

/** Nobody here may have it open. */
export function removeDatabase(path: string): void {
  for (const ending of ENDINGS) rmSync(path + ending, { force: true })
}

/** A file that was put back as administrator can only be read: its copy can be written, too. */
function isDamage(error: unknown): boolean {
  const { errcode = 0 } = error as { errcode?: number }
  const [SQLITE_READONLY, SQLITE_CORRUPT, SQLITE_NOTADB] = [8, 11, 26]
  return errcode === SQLITE_READONLY || [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff)
}

/** Programs that synchronise or restore files write a new one and rename it: we would go on writing into the old one. */
function isReplaced({ db, path, inodes }: OpenFile): boolean {
  if (db.isTransaction) return false
  const inode = inodeOf(path)
  return inode !== undefined && inode !== inodes[0]
}

function inodeOf(path: string): number | undefined {
  return statSync(path, { throwIfNoEntry: false })?.ino
}

function copyReadableRows(path: string, target: DatabaseSync, log: (message: string) => void): void {
  const source = new DatabaseSync(path, { defensive: false })
  try {
    source.exec('PRAGMA writable_schema = ON') // without it, nothing is read of a file that was cut off
    target.exec('PRAGMA foreign_keys = OFF; BEGIN') // what a row refers to may be lost
    const tables = source.prepare(
      `SELECT name, sql FROM sqlite_schema JOIN pragma_table_list USING (name)
       WHERE pragma_table_list.type = 'table' AND schema = 'main' AND name NOT LIKE 'sqlite_%'`,
    )
    for (const { name, sql } of tables.all() as { name: string; sql: string }[]) {
      // Several stores may share a file, and each knows only its own tables.
      if (columnsOf(target, name).length === 0) target.exec(sql)
      copyTable(source, target, name)
    }
    target.exec('COMMIT')
  } catch (error) {
    if (!isDamage(error)) throw error
    log(`[database] nothing can be read: ${errorMessage(error)}`)
    if (target.isTransaction) target.exec('COMMIT')
  } finally {
    source.close()
  }
}

/** From both ends: what lies behind the damage can often be reached from the other side. */
function copyTable(source: DatabaseSync, target: DatabaseSync, table: string): void {
  const known = columnsOf(target, table)
  const columns = ['rowid', ...columnsOf(source, table).filter((column) => known.includes(column))]
  const list = columns.map(quote).join(', ')
  const places = columns.map(() => '?').join(', ')
  const insert = target.prepare(`INSERT OR IGNORE INTO ${quote(table)} (${list}) VALUES (${places})`)
  let last: SQLInputValue = -(2n ** 63n)
  const copy = (selection: string, ...values: SQLInputValue[]): boolean => {
    try {
      // An index may be what is damaged.
      const select = source.prepare(`SELECT ${list} FROM ${quote(table)} NOT INDEXED ${selection}`)
      select.setReadBigInts(true)
      select.setReturnArrays(true)
      for (const row of select.iterate(...values) as Iterable<unknown> as Iterable<SQLInputValue[]>) {
        insert.run(...row)
        last = row[0]!
      }
      return true
    } catch (error) {
      if (!isDamage(error)) throw error
      return false
    }
  }
  const isWhole = copy('ORDER BY rowid')
  if (!isWhole) copy('WHERE rowid > ? ORDER BY rowid DESC', last)
}

function columnsOf(db: DatabaseSync, table: string): string[] {
  const columns = db.prepare('SELECT name FROM pragma_table_info(?)').all(table)
  return columns.map(({ name }) => name as string)
}

function quote(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}
