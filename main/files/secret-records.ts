import type { SystemHost } from '../../desktop/desktop-shell.ts'
import type { JsonRecordFile } from './json-record-file.ts'
import { hasId } from './record-ids.ts'
import { readStoredSecret } from './stored-secret.ts'

type Dependencies = {
  file: JsonRecordFile
  secrets: SystemHost['secrets']
  log: (message: string) => void
}

/** A list of what the user has added, in a file of the account. Each record has an id and a secret. */
export class SecretRecords {
  readonly #member: string
  readonly #secretName: string
  readonly #dependencies: Dependencies

  constructor(member: string, secretName: string, dependencies: Dependencies) {
    this.#member = member
    this.#secretName = secretName
    this.#dependencies = dependencies
  }

  /** Also those that this version cannot read: they stay in the file. */
  readAll(): unknown[] {
    const { [this.#member]: records } = this.#dependencies.file.read()
    return Array.isArray(records) ? records : []
  }

  write(records: unknown[]): void {
    this.#dependencies.file.update({ version: 1, [this.#member]: records })
  }

  /** False when there is none with that id. */
  delete(id: string): boolean {
    const records = this.readAll()
    const kept = records.filter((record) => !hasId(record, id))
    if (kept.length === records.length) return false
    this.write(kept)
    return true
  }

  /** Empty when it cannot be decrypted, for example because the system's keyring is still locked. */
  readSecret(stored: string, encrypted: boolean): string {
    const secret = readStoredSecret(this.#dependencies.secrets, { stored, encrypted })
    if (secret === null) this.#dependencies.log(`decrypt failed for ${this.#secretName}`)
    return secret ?? ''
  }
}
