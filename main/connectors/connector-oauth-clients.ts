/**
 * As which program Tarvio signs in to the providers. The app reads that from its environment, which the coding CLIs do not
 * hand on; so what got a connector's tokens is kept beside them, and can renew them from any process.
 */
import type { SystemHost } from '../../desktop/desktop-shell.ts'
import { findConnector } from '../../window-bridge/connector-catalog.ts'
import { isBoolean, isText, recordOf } from '../../window-bridge/shapes.ts'
import { readStoredSecret, storeSecret } from '../files/stored-secret.ts'
import type { ConnectorRecordFile } from './connector-record-file.ts'

export type ConnectorOAuthClient = { clientId: string; clientSecret: string }

type StoredClient = ConnectorOAuthClient & { encrypted: boolean }
const isStoredClient = recordOf<StoredClient>({ clientId: isText, clientSecret: isText, encrypted: isBoolean })

type Dependencies = {
  file: ConnectorRecordFile
  secrets: SystemHost['secrets']
  environment: NodeJS.ProcessEnv
}

export class ConnectorOAuthClients {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** What the environment names for the connector; null unless it names both. */
  getConnectorOAuthClient(connectorId: string): ConnectorOAuthClient | null {
    const { environment } = this.#dependencies
    const prefix = findConnector(connectorId)?.provider.toUpperCase()
    const clientId = environment[`${prefix}_CLIENT_ID`]?.trim()
    const clientSecret = environment[`${prefix}_CLIENT_SECRET`]?.trim()
    return clientId && clientSecret ? { clientId, clientSecret } : null
  }

  findClientForRefresh(connectorId: string): ConnectorOAuthClient | null {
    return this.getConnectorOAuthClient(connectorId) ?? this.#readKept(connectorId)
  }

  keep(connectorId: string, { clientId, clientSecret }: ConnectorOAuthClient): void {
    const { file, secrets } = this.#dependencies
    const { stored, encrypted } = storeSecret(secrets, clientSecret)
    file.change(connectorId, () => ({ clientId, clientSecret: stored, encrypted }))
  }

  #readKept(connectorId: string): ConnectorOAuthClient | null {
    const { file, secrets } = this.#dependencies
    const record = file.find(connectorId)
    if (!isStoredClient(record)) return null
    const clientSecret = readStoredSecret(secrets, { stored: record.clientSecret, encrypted: record.encrypted })
    return clientSecret ? { clientId: record.clientId, clientSecret } : null
  }
}
