/**
 * The token with which this device speaks to the cloud worker for its user. It lies in the user's own profile and is handed
 * to the messaging daemon on request.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isText, recordOf } from '../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { readStoredSecret, storeSecret } from '../../files/stored-secret.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { AccountProfiles } from '../accounts/account-profiles.ts'

const FOLDER = 'auth'

type Dependencies = {
  accounts: AccountProfiles
  secrets: SystemHost['secrets']
  log: (message: string) => void
}

export class MachineToken {
  readonly #dependencies: Dependencies
  /** A token that could not be written yet, for its user's profile. */
  #deferred: { userId: string; token: string } | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  readMachineToken(): string | null {
    const file = readJsonFile(this.#locateFile())
    if (!file.ok || !isTokenRecord(file.value)) return null
    const { token, encrypted } = file.value as { token: string; encrypted?: unknown } // older files have no flag
    return readStoredSecret(this.#dependencies.secrets, { stored: token, encrypted: encrypted === true }) || null
  }

  /** For the user whose profile is mounted. Throws when the token cannot be written; it is then kept for another try. */
  persistMachineToken(userId: string, token: string): void {
    this.#deferred = { userId, token }
    this.flushDeferredMachineToken('clerk sign-in')
  }

  flushDeferredMachineToken(reason: string): void {
    const { accounts, log } = this.#dependencies
    if (!this.#deferred || accounts.getActiveProfile()?.clerkUserId !== this.#deferred.userId) return
    this.#write(this.#deferred.token)
    this.#deferred = null
    log(`[auth:machine-token] persisted deferred token (${reason})`)
  }

  clearMachineToken(): void {
    this.#deferred = null
    this.#delete(this.#locateFile())
    this.#deleteLegacyFile()
  }

  #write(token: string) {
    const { stored, encrypted } = storeSecret(this.#dependencies.secrets, token)
    const path = this.#locateFile()
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    writeFileAtomically(path, `${JSON.stringify({ version: 1, token: stored, encrypted })}\n`, 0o600)
    this.#deleteLegacyFile()
  }

  #locateFile() {
    return this.#dependencies.accounts.getAccountUserDataPath(FOLDER, 'machine-token.json')
  }

  /** Before there were profiles, the token lay in the device's folder. */
  #deleteLegacyFile() {
    this.#delete(join(this.#dependencies.accounts.getDeviceUserDataPath(), FOLDER, 'machine-token.bin'))
  }

  #delete(path: string) {
    try {
      rmSync(path, { force: true })
    } catch (error) {
      this.#dependencies.log(`[auth:machine-token] not deleted: ${errorMessage(error)}`)
    }
  }
}

const isTokenRecord = recordOf<{ token: string }>({ token: isText })
