import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { isBoolean, isNumber, isText, oneOf, orAbsent, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import { keepDamagedCopy } from '../../files/damaged-copy.ts'
import { withLockFile } from '../../files/lock-file.ts'
import { readJsonFile } from '../../files/read-json-file.ts'
import { readStoredSecret, storeSecret } from '../../files/stored-secret.ts'
import { writeFileAtomically } from '../../files/write-file-atomically.ts'
import type { McpAuthServerMetadata, McpOAuthClient, McpTokens } from './auth-server.ts'

/** How the app is signed in to one server. */
type McpTokenRecord = McpOAuthClient &
  Omit<McpTokens, 'accessToken'> & {
    serverId: string
    authServer: McpAuthServerMetadata
    resource: string | null
    accessToken: string | null
  }

type StoredRecord = Omit<McpTokenRecord, 'resource'> & { version: 1; resource?: string | null; encrypted: boolean }

const isStoredRecord = recordOf<StoredRecord>({
  version: oneOf(1),
  serverId: isText,
  authServer: recordOf<McpAuthServerMetadata>({
    issuer: isText,
    authorization_endpoint: isText,
    token_endpoint: isText,
    registration_endpoint: orAbsent(isText),
    scopes_supported: (value): value is string[] | undefined => value === undefined || Array.isArray(value),
  }),
  clientId: isText,
  clientSecret: orNull(isText),
  accessToken: orNull(isText),
  refreshToken: orNull(isText),
  expiresAt: isNumber,
  scope: orAbsent(isText),
  resource: orAbsent(orNull(isText)),
  encrypted: isBoolean,
})

const SECRETS = ['clientSecret', 'accessToken', 'refreshToken'] as const

type Dependencies = {
  /** The home folder of whichever account is signed in. */
  locateFolder: () => string
  secrets: SystemHost['secrets']
  log: (message: string) => void
  /** The stored tokens are lost, for example because the system's keyring was replaced. */
  onUndecryptable: (serverId: string) => void
}

/** The tokens of the MCP servers, each in a file of its own in the account's folder. */
export class McpTokenFiles {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  read(serverId: string): McpTokenRecord | null {
    const { secrets, log, onUndecryptable } = this.#dependencies
    const file = readJsonFile(this.#locate(serverId))
    if (!file.ok) {
      if (file.reason !== 'missing') log(`failed to read token file for ${serverId}: ${file.error}`)
      return null
    }
    // Two ids may give the same file name, and a token is only for the server that it was given for.
    if (!isStoredRecord(file.value) || file.value.serverId !== serverId) return null
    const { encrypted, version: _version, ...stored } = file.value
    const record: McpTokenRecord = { ...stored, resource: stored.resource ?? null }
    for (const name of SECRETS) {
      const secret = stored[name]
      record[name] = (secret && readStoredSecret(secrets, { stored: secret, encrypted })) || null
      if (secret && !record[name]) {
        log(`the stored token of ${serverId} cannot be decrypted: no secure storage, or another keychain`)
        onUndecryptable(serverId)
        return null
      }
    }
    return record
  }

  /** Never fails: the connection goes on with the tokens in memory. */
  write(record: McpTokenRecord): void {
    const { secrets, log } = this.#dependencies
    const { serverId } = record
    const stored: StoredRecord = { version: 1, ...record, encrypted: secrets.available() }
    for (const name of SECRETS) {
      const secret = record[name]
      stored[name] = secret ? storeSecret(secrets, secret).stored : null
    }
    try {
      const path = this.#locate(serverId)
      mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
      const earlier = readJsonFile(path)
      if (!earlier.ok && earlier.reason !== 'missing') keepDamagedCopy(path)
      writeFileAtomically(path, JSON.stringify(stored, null, 2), 0o600)
    } catch (error) {
      log(`failed to write token file for ${serverId}: ${errorMessage(error)}`)
    }
  }

  delete(serverId: string): void {
    try {
      rmSync(this.#locate(serverId), { force: true })
    } catch (error) {
      this.#dependencies.log(`failed to delete token file for ${serverId}: ${errorMessage(error)}`)
    }
  }

  /** Some servers take a refresh token only once, and then withdraw all tokens when another process sends it again. */
  withLock<Answer>(serverId: string, work: () => Promise<Answer>): Promise<Answer> {
    return withLockFile(`${this.#locate(serverId)}.lock`, work)
  }

  #locate(serverId: string): string {
    return join(this.#dependencies.locateFolder(), 'mcp-tokens', `${tokenFileName(serverId)}.json`)
  }
}

export function tokenFileName(serverId: string): string {
  const name = serverId.replace(/[^A-Za-z0-9._-]/g, '_').replace(/^[._]+/, '')
  if (!name) throw new Error('Invalid serverId for token path')
  return name
}
