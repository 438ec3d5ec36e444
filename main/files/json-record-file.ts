import { errorMessage } from '../../window-bridge/result.ts'
import { isRecord } from '../../window-bridge/shapes.ts'
import { keepDamagedCopy } from './damaged-copy.ts'
import { readJsonFile } from './read-json-file.ts'
import { writeFileAtomically } from './write-file-atomically.ts'

type Dependencies = {
  /** Called at each use, so that the file may follow the signed-in account. */
  locate: () => string
  log: (message: string) => void
}

/**
 * A private JSON file that holds one record, shared by several writers: each changes its own members and keeps the others.
 * A damaged file reads as empty, but a copy of it stays beside it when it is written again.
 */
export class JsonRecordFile {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  read(): Record<string, unknown> {
    return this.#load() ?? {}
  }

  /** Whether an update would keep all that the file holds. */
  isReadable(): boolean {
    return this.#load() !== null
  }

  update(changes: Record<string, unknown>): void {
    const path = this.#dependencies.locate()
    const record = this.#load()
    if (!record) keepDamagedCopy(path)
    writeFileAtomically(path, JSON.stringify({ ...record, ...changes }, null, 2), 0o600)
  }

  /** For what can be done without: on a full disk only the log tells that it was not kept. */
  updateIfPossible(changes: Record<string, unknown>): void {
    try {
      this.update(changes)
    } catch (error) {
      this.#dependencies.log(`write failed: ${errorMessage(error)}`)
    }
  }

  /** null for a file that is there but cannot be used. */
  #load(): Record<string, unknown> | null {
    const file = readJsonFile(this.#dependencies.locate())
    if (file.ok && isRecord(file.value)) return file.value
    if (!file.ok && file.reason === 'missing') return {}
    this.#dependencies.log(`read failed: ${file.ok ? 'not a JSON object' : file.error}`)
    return null
  }
}
