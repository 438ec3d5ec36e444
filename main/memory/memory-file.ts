/** One memory file of a service, with what a search by meaning needs of it. */
import type { DatabaseSync } from 'node:sqlite'
import { DatabaseFile } from '../database-file.ts'
import { inTransaction } from '../in-transaction.ts'
import { StoredVectors } from './embedding/stored-vectors.ts'
import { createMemoryTables, unopened } from './schema.ts'

type Dependencies = {
  path: string
  /** Throws when the file must not be opened any more. */
  assertOpen: () => void
  log: (message: string) => void
}

export class MemoryFile {
  readonly #path: string
  readonly #database: DatabaseFile
  #vectors: { db: DatabaseSync; stored: StoredVectors } | undefined

  constructor({ path, assertOpen, log }: Dependencies) {
    this.#path = path
    const locate = () => {
      assertOpen()
      return path
    }
    this.#database = new DatabaseFile({ locate, createTables: createMemoryTables, log })
  }

  /** Not to be kept: the connection changes when the file was damaged, or a backup put in its place. */
  get db(): DatabaseSync {
    try {
      return this.#database.open()
    } catch (error) {
      throw unopened(this.#path, error)
    }
  }

  /** When the file turns out to be damaged, `work` runs once more, on what could be saved of it. */
  use<Value>(work: (db: DatabaseSync) => Value): Value {
    void this.db // a failure to open it names the file
    return this.#database.use(work)
  }

  /** Does all of `work` or nothing. */
  change<Value>(work: (db: DatabaseSync) => Value): Value {
    return this.use((db) => inTransaction(db, () => work(db)))
  }

  /** To be brought in step with the file before they are compared. */
  get vectors(): StoredVectors {
    const { db } = this
    if (this.#vectors?.db !== db) this.#vectors = { db, stored: new StoredVectors(db) }
    return this.#vectors.stored
  }

  async refreshVectors(): Promise<void> {
    try {
      await this.vectors.refresh()
    } catch {
      this.readThrough()
      await this.vectors.refresh()
    }
  }

  /** Reads all that it holds, since damage is mended only where somebody comes across it. */
  readThrough(): void {
    this.use((db) => {
      for (const table of ['memories', 'edges']) for (const _ of db.prepare(`SELECT * FROM ${table}`).iterate());
    })
  }

  close(): void {
    this.#database.close()
  }
}
