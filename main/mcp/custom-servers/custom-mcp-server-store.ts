import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { CustomMcpServer } from '../../../window-bridge/mcp-servers.ts'
import { isBoolean, isNumber, isRecord, isText, oneOf, orNull, recordOf } from '../../../window-bridge/shapes.ts'
import type { JsonRecordFile } from '../../files/json-record-file.ts'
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

const MAX_SLUG_LENGTH = 40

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

  add(server: Omit<CustomMcpServer, 'id' | 'addedAt'>): CustomMcpServer {
    const records = this.#records()
    const addedAt = this.#dependencies.now()
    const added = { id: freeId(server.name, addedAt, records), ...server, addedAt }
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

/** Two servers may be added within one millisecond. */
function freeId(name: string, time: number, records: unknown[]): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH)
  const id = `custom:${slug}-${time.toString(36)}`
  return records.some((record) => hasId(record, id)) ? freeId(name, time + 1, records) : id
}

function hasId(record: unknown, id: string): boolean {
  return isRecord(record) && record['id'] === id
}
