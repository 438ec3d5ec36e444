import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { CustomMcpServer } from '../../../window-bridge/mcp-servers.ts'
import { isBoolean, isNumber, isText, oneOf, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'
import { freeId, hasId, slugOf } from '../../files/record-ids.ts'
import { SecretRecords } from '../../files/secret-records.ts'
import { storeSecret } from '../../files/stored-secret.ts'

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
  readonly #records: SecretRecords

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#records = new SecretRecords('servers', 'custom MCP secret', dependencies)
  }

  list(): CustomMcpServer[] {
    return this.#records
      .readAll()
      .filter(isStoredServer)
      .map(({ oauthClientSecret: secret, oauthClientSecretEncrypted: isEncrypted, ...server }) => ({
        ...server,
        oauthClientSecret: secret ? this.#records.readSecret(secret, isEncrypted) : null,
      }))
  }

  has(id: string): boolean {
    return this.#records.readAll().some((record) => hasId(record, id))
  }

  add(server: Omit<CustomMcpServer, 'id' | 'addedAt'>): CustomMcpServer {
    const records = this.#records.readAll()
    const addedAt = this.#dependencies.now()
    const added = { id: freeId(`custom:${slugOf(server.name)}`, addedAt, records), ...server, addedAt }
    const { stored, encrypted } = storeSecret(this.#dependencies.secrets, server.oauthClientSecret ?? '')
    const secret = server.oauthClientSecret ? stored : null
    this.#records.write([...records, { ...added, oauthClientSecret: secret, oauthClientSecretEncrypted: encrypted }])
    return added
  }

  changeSecret(id: string, secret: string): void {
    const { stored, encrypted } = storeSecret(this.#dependencies.secrets, secret)
    const changed = { oauthClientSecret: stored, oauthClientSecretEncrypted: encrypted }
    const records = this.#records.readAll()
    this.#records.write(records.map((record) => (hasId(record, id) ? { ...record, ...changed } : record)))
  }

  /** False when there is no server with that id. */
  delete(id: string): boolean {
    return this.#records.delete(id)
  }
}
