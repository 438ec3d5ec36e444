/** The user's token for GitHub: with it, private repositories can be read, and public ones as often as needed. */
import { rmSync } from 'node:fs'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { isBoolean, isText, recordOf } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { readStoredSecret, type StoredSecret, storeSecret } from '../../files/stored-secret.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'

type Dependencies = { secrets: SystemHost['secrets']; locateFile: () => string }

const isStoredSecret = recordOf<StoredSecret>({ stored: isText, encrypted: isBoolean })

export class GitHubToken {
  readonly #dependencies: Dependencies
  /** Where nothing can encrypt it, it is never written. Of one account, like the file. */
  #inMemory: { file: string; token: string } | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getGitHubToken(): string | null {
    const { secrets, locateFile } = this.#dependencies
    const file = locateFile()
    if (this.#inMemory?.file === file) return this.#inMemory.token
    const stored = readJsonFile(file)
    return stored.ok && isStoredSecret(stored.value) ? readStoredSecret(secrets, stored.value) || null : null
  }

  setGitHubToken(token: string): void {
    const { secrets, locateFile } = this.#dependencies
    const file = locateFile()
    // The earlier one goes only when the new one is there: the disk may be full.
    if (secrets.available()) writeFileAtomically(file, JSON.stringify(storeSecret(secrets, token)), 0o600)
    else rmSync(file, { force: true })
    this.#inMemory = secrets.available() ? undefined : { file, token }
  }

  clearGitHubToken(): void {
    this.#inMemory = undefined
    rmSync(this.#dependencies.locateFile(), { force: true })
  }
}
