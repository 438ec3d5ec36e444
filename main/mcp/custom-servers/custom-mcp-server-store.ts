import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { CustomMcpServer } from '../../../window-bridge/mcp-servers.ts'
import { isBoolean, isNumber, isText, oneOf, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'
import { freeId, hasId, slugOf } from '../../files/record-ids.ts'
import { readStoredSecret, storeSecret } from '../../files/stored-secret.ts'

type StoredServer = CustomMcpServer & { oauthClientSecretEncrypted: boolean }

const isStoredServer = recordOf<StoredServer>({
  id: isText,
  name: isText,
  url: isText,
  transport: oneOf('sse', 'streamable-http'),
  oauthClientId: orNull(isText),
  oauthClientSecret: orNull(isText),
  oauthClientSecretEncrypted: isBoolean,
  iconUrl: orNull(isText),
  addedAt: isNumber,
})

type Dependencies = {
  /** `custom-mcp-servers.json` of the account. */
  file: JsonRecordFile
  secrets: SystemHost['secrets']
  now: () => number
  log: (message: string) => void
}

export class CustomMcpServerStore {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  list(): CustomMcpServer[] {
    return this.#records()
      .filter(isStoredServer)
      .map(({ oauthClientSecretEncrypted, ...server }) => ({
        ...server,
        oauthClientSecret: this.#readSecret(server.oauthClientSecret, oauthClientSecretEncrypted),
      }))
  }

  has(id: string): boolean {
    return this.#records().some((record) => hasId(record, id))
  }

  add(server: Omit<CustomMcpServer, 'id' | 'addedAt'>): CustomMcpServer {
    const records = this.#records()
    const addedAt = this.#dependencies.now()
    const added = { id: freeId(`custom:${slugOf(server.name)}`, addedAt, records), ...server, addedAt }
    const { stored, encrypted } = storeSecret(this.#dependencies.secrets, server.oauthClientSecret ?? '')
    const secret = server.oauthClientSecret ? stored : null
    this.#write([...records, { ...added, oauthClientSecret: secret, oauthClientSecretEncrypted: encrypted }])
    return added
  }

  /** False when there is no server with that id. */
  delete(id: string): boolean {
    const records = this.#records()
    const kept = records.filter((record) => !hasId(record, id))
    if (kept.length === records.length) return false
    this.#write(kept)
    return true
  }

  /** What cannot be decrypted is answered as stored; the server then refuses it. */
  #readSecret(stored: string | null, encrypted: boolean): string | null {
    if (!stored) return null
    const secret = readStoredSecret(this.#dependencies.secrets, { stored, encrypted })
    if (secret === null) this.#dependencies.log('decrypt failed for custom MCP secret')
    return secret ?? stored
  }

  /** Also those that this version cannot read: they stay in the file. */
  #records(): unknown[] {
    const { servers } = this.#dependencies.file.read()
    return Array.isArray(servers) ? servers : []
  }

  #write(servers: unknown[]) {
    this.#dependencies.file.update({ version: 1, servers })
  }
}
