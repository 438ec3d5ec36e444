/**
 * The tokens of the services that the user has connected. They belong to the account whose file they stand in: whatever
 * takes a while notes that account first and stores nothing once another one is signed in.
 */
import { join } from 'node:path'
import type { SystemHost } from '../../desktop/desktop-shell.ts'
import { CONNECTOR_CATALOG, type ConnectorDefinition, findConnector } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorState } from '../../window-bridge/connectors.ts'
import { isNumber, isText } from '../../window-bridge/shapes.ts'
import type { ConnectedContext } from '../engine/index.ts'
import { describeFetchFailure } from '../fetch-failure.ts'
import { withLockFile } from '../files/lock-file.ts'
import { readStoredSecret, storeSecret } from '../files/stored-secret.ts'
import { type ConnectorOAuthClient, ConnectorOAuthClients } from './connector-oauth-clients.ts'
import { type ConnectorRecord, ConnectorRecordFile } from './connector-record-file.ts'
import { type ConnectorTokens, requestRefreshedTokens } from './token-requests.ts'

const REFRESH_BEFORE_EXPIRY_MS = 300_000

type Dependencies = {
  /** The mounted account's. */
  locateFolder: () => string
  secrets: SystemHost['secrets']
  fetch: typeof globalThis.fetch
  environment: NodeJS.ProcessEnv
  now: () => number
  log: (message: string) => void
}

export class ConnectorManager {
  readonly oauthClients: ConnectorOAuthClients
  readonly #dependencies: Dependencies
  readonly #states: ConnectorRecordFile

  constructor(dependencies: Dependencies) {
    const { locateFolder, log } = dependencies
    this.#dependencies = dependencies
    const file = (name: string, list: string) =>
      new ConnectorRecordFile({
        locate: () => join(locateFolder(), name),
        list,
        log: (failure) => log(`failed to read connector store: ${failure}`),
      })
    this.#states = file('connector-state.json', 'connectors')
    this.oauthClients = new ConnectorOAuthClients({ ...dependencies, file: file('connector-clients.json', 'clients') })
  }

  listStates(): ConnectorState[] {
    return this.#listRecords().map(([id, record]) => ({ ...toPublicState(id, record), ...this.#readTokens(record) }))
  }

  /** Without the tokens, for the pages. */
  listPublicStates(): ConnectorState[] {
    return this.#listRecords().map(([id, record]) => toPublicState(id, record))
  }

  getPublicState(id: string): ConnectorState | undefined {
    return this.listPublicStates().find((state) => state.id === id)
  }

  /** Their tokens may have expired. */
  getConnectedContexts(): ConnectedContext[] {
    return this.listStates().flatMap(({ id, connected, accessToken, refreshToken, userEmail }) => {
      const { name, provider } = findConnector(id)!
      if (!connected || !accessToken) return []
      return [{ id, name, provider, accessToken, refreshToken, userEmail: userEmail ?? null }]
    })
  }

  /** Answers the connector as the pages may see it. */
  saveTokens(id: string, tokens: ConnectorTokens, client: ConnectorOAuthClient): ConnectorState {
    const accessToken = tokens.accessToken.trim()
    if (!accessToken) throw new Error('Missing access token')
    const connectedAt = this.#dependencies.now()
    const { expiresIn } = tokens
    this.oauthClients.keep(id, client)
    this.#states.change(id, () => ({
      connected: true,
      ...this.#storeTokens(accessToken, tokens.refreshToken?.trim() || null),
      connectedAt,
      tokenExpiresAt: expiresIn ? connectedAt + expiresIn * 1000 : null,
    }))
    return this.getPublicState(id)!
  }

  disconnect(id: string): ConnectorState {
    const state = { connected: false, ...this.#storeTokens(null, null), connectedAt: null, tokenExpiresAt: null }
    this.#states.change(id, () => state)
    return toPublicState(id, state)
  }

  /** The token to use now; null when the service is not connected. Fails with a sentence for the model where it cannot be read. */
  async ensureFreshAccessToken(id: string): Promise<string | null> {
    const record = this.#states.find(id)
    const { accessToken, refreshToken } = this.#readTokens(record)
    const { connected, tokenExpiresAt } = toPublicState(id, record)
    if (!connected) return null
    if (!accessToken) {
      throw new Error(
        `The access to ${findConnector(id)?.name} cannot be read. The user has to unlock this computer's keyring: Tarvio asks for ` +
          'its password at each start. If it is a new one, they have to connect the service again.',
      )
    }
    const isDue = tokenExpiresAt !== null && this.#dependencies.now() >= tokenExpiresAt - REFRESH_BEFORE_EXPIRY_MS
    if (!isDue || !refreshToken) return accessToken
    const renewed = await this.refreshAccessToken(id)
    if (renewed) return renewed
    // Meanwhile the user may have disconnected the service, or left the account.
    return this.#readTokens(this.#states.find(id)).accessToken === accessToken ? accessToken : null
  }

  /** null when there is no new token, which is logged. Of many requests that were refused with one token, the first renews it. */
  async refreshAccessToken(id: string, refusedToken?: string): Promise<string | null> {
    const { locateFolder, log } = this.#dependencies
    const connector = findConnector(id)
    if (!connector) {
      log(`refresh skipped: unknown connector ${id}`)
      return null
    }
    const folder = locateFolder()
    const earlier = refusedToken ?? this.#readTokens(this.#states.find(id)).accessToken
    try {
      // Some providers take a refresh token only once, and then withdraw all tokens when a second process sends it.
      return await withLockFile(join(folder, `connector-${id}.lock`), async () => {
        if (folder !== locateFolder()) return null
        const { accessToken } = this.#readTokens(this.#states.find(id))
        return accessToken === earlier ? this.#refresh(connector, folder) : accessToken
      })
    } catch (error) {
      log(`refresh error for ${id}: ${describeFetchFailure(error)}`)
      return null
    }
  }

  async #refresh(connector: ConnectorDefinition, folder: string): Promise<string | null> {
    const { id } = connector
    const { locateFolder, fetch, now, log } = this.#dependencies
    const { refreshToken } = this.#readTokens(this.#states.find(id))
    if (!refreshToken) {
      log(`refresh skipped: no refresh token for ${id}`)
      return null
    }
    const client = this.oauthClients.findClientForRefresh(id)
    if (!client) {
      log(`refresh skipped: missing OAuth client secrets for ${id}`)
      return null
    }
    const answer = await requestRefreshedTokens({ ...connector, client, refreshToken }, fetch)
    if (!answer.ok) {
      log(`refresh failed for ${id}: ${answer.error}`)
      return null
    }
    if (folder !== locateFolder()) return null

    const { accessToken, expiresIn } = answer
    let isStored = false
    this.#states.change(id, (record) => {
      // The user may have disconnected the service meanwhile, or connected it with another account.
      if (!record || this.#decrypt(record.refreshToken, record) !== refreshToken) return null
      isStored = true
      return {
        ...record,
        ...this.#storeTokens(accessToken, answer.refreshToken ?? refreshToken),
        tokenExpiresAt: expiresIn === null ? record.tokenExpiresAt : now() + expiresIn * 1000,
      }
    })
    return isStored ? accessToken : null
  }

  #storeTokens(accessToken: string | null, refreshToken: string | null) {
    const { secrets } = this.#dependencies
    const store = (token: string | null) => (token ? storeSecret(secrets, token).stored : null)
    return { accessToken: store(accessToken), refreshToken: store(refreshToken), encrypted: secrets.available() }
  }

  #listRecords(): [id: string, record: ConnectorRecord | undefined][] {
    const records = this.#states.read()
    return CONNECTOR_CATALOG.map(({ id }) => [id, records.find((record) => record.id === id)])
  }

  #readTokens(record: ConnectorRecord | undefined): { accessToken: string | null; refreshToken: string | null } {
    return {
      accessToken: this.#decrypt(record?.accessToken, record),
      refreshToken: this.#decrypt(record?.refreshToken, record),
    }
  }

  /** null also for what cannot be decrypted, for example because the system's keyring is still locked. */
  #decrypt(stored: unknown, record: ConnectorRecord | undefined): string | null {
    const { secrets, log } = this.#dependencies
    if (!isText(stored) || !stored) return null
    const token = readStoredSecret(secrets, { stored, encrypted: record?.encrypted === true })
    if (token === null) log('failed to decrypt connector secret')
    return token
  }
}

function toPublicState(id: string, record: ConnectorRecord = {}): ConnectorState {
  const { connectedAt, tokenExpiresAt, userEmail } = record
  return {
    id,
    connected: Boolean(record.connected),
    accessToken: null,
    refreshToken: null,
    connectedAt: isNumber(connectedAt) ? connectedAt : null,
    tokenExpiresAt: isNumber(tokenExpiresAt) ? tokenExpiresAt : null,
    ...(isText(userEmail) && userEmail.trim() && { userEmail }),
  }
}
