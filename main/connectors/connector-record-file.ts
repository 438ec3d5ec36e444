import { dirname } from 'node:path'
import { isRecord } from '../../window-bridge/shapes.ts'
import { withFolderLock } from '../files/folder-lock.ts'
import { JsonRecordFile } from '../files/json-record-file.ts'

export type ConnectorRecord = Record<string, unknown>

type Dependencies = {
  /** Called at each use, so that the file follows the signed-in account. */
  locate: () => string
  /** The file's one list; each record in it has the `id` of its connector. */
  list: string
  log: (message: string) => void
}

/** A private file with one record for each connector. The app and the tool servers of the coding CLIs all change it. */
export class ConnectorRecordFile {
  readonly #dependencies: Dependencies
  readonly #file: JsonRecordFile

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#file = new JsonRecordFile(dependencies)
  }

  find(id: string): ConnectorRecord | undefined {
    return this.read().find((record) => record.id === id)
  }

  read(): ConnectorRecord[] {
    const records = this.#file.read()[this.#dependencies.list]
    return Array.isArray(records) ? records.filter(isRecord) : []
  }

  /** `change` answers the new record, or null to leave all as it is. */
  change(id: string, change: (record: ConnectorRecord | undefined) => ConnectorRecord | null): void {
    const { locate, list } = this.#dependencies
    withFolderLock(dirname(locate()), () => {
      const records = this.read()
      const changed = change(records.find((record) => record.id === id))
      if (!changed) return
      const others = records.filter((record) => record.id !== id)
      this.#file.update({ version: 1, [list]: [...others, { id, ...changed }] })
    })
  }
}
