/** The user's accounts with the services, and which of them are connected. */
import type { DaemonAccountState } from '../../window-bridge/messaging-daemon.ts'
import { errorMessage, type Result } from '../../window-bridge/result.ts'
import type { ExternalChannelAccount, ExternalChannelStore } from '../channels/external/external-channel-store.ts'
import { AccountSession, type SessionState } from './account-session.ts'
import type { Connector, InboundMessage } from './connector.ts'

type Dependencies = {
  store: ExternalChannelStore
  /** null while the account has no credentials. With `mayPair`, the user is there to scan a code. */
  createConnector: (account: ExternalChannelAccount, mayPair: boolean) => Promise<Connector | null>
  receive: (account: ExternalChannelAccount, connector: Connector, message: InboundMessage) => void
  now: () => number
  log: (message: string) => void
}

export class Accounts {
  readonly #dependencies: Dependencies
  readonly #sessions = new Map<string, AccountSession>()
  /** Who waits for an account to be connected. */
  readonly #waiting = new Map<string, PromiseWithResolvers<Connector>>()
  /** One change of an account after the other. */
  readonly #turns = new Map<string, Promise<unknown>>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** What the user has disconnected stays so, and the code that they are about to scan stays valid. */
  async connectAll(): Promise<void> {
    const accounts = this.list().filter(({ id, status }) => status !== 'stopped' && !this.pairingCodeOf(id))
    await Promise.all(accounts.map(({ id }) => this.connect(id, false)))
  }

  /** Also one that is connected: its credentials may be new. */
  connect(id: string, mayPair: boolean): Promise<Result> {
    return this.#inTurn(id, async () => {
      const { store, createConnector, receive, now, log } = this.#dependencies
      const account = store.getAccount(id)
      if (!account) return { ok: false, error: `There is no account ${id}.` }
      await this.#close(id)
      const connector = await createConnector(account, mayPair)
      if (!connector) return this.#noteMissingCredentials(account)
      const session = new AccountSession({
        connector,
        receive: (message) => receive(store.getAccount(id) ?? account, connector, message),
        known: { displayName: account.displayName, lastSuccessAt: account.lastSeenAt },
        onChange: (state) => this.#keep(id, connector, state),
        now,
        log: (message) => log(`[${id}] ${message}`),
      })
      this.#sessions.set(id, session)
      return { ok: true }
    })
  }

  stop(id: string): Promise<Result> {
    return this.#inTurn(id, async () => {
      await this.#close(id)
      const account = this.#dependencies.store.getAccount(id)
      if (account) this.#dependencies.store.upsertAccount({ ...account, status: 'stopped', lastError: null })
      return { ok: true }
    })
  }

  list(): DaemonAccountState[] {
    return this.#dependencies.store.listAccounts().map((account) => {
      const { id, connector, status, displayName, lastError, lastSeenAt } = account
      const stored = { status, displayName, lastError, lastSuccessAt: lastSeenAt, nextRetryAt: null }
      return { id, connector, ...(this.#sessions.get(id)?.state ?? stored) }
    })
  }

  pairingCodeOf(id: string): string | null {
    return this.#sessions.get(id)?.pairingCode ?? null
  }

  /** Waits until the account is connected, for days if need be. */
  async whenConnected(id: string): Promise<Connector> {
    const session = this.#sessions.get(id)
    if (session?.state.status === 'connected') return session.connector
    const waiting = this.#waiting.get(id) ?? Promise.withResolvers<Connector>()
    this.#waiting.set(id, waiting)
    return waiting.promise
  }

  async close(): Promise<void> {
    await Promise.all([...this.#sessions.keys()].map((id) => this.#close(id)))
  }

  async #close(id: string) {
    const session = this.#sessions.get(id)
    this.#sessions.delete(id)
    await session?.close()
  }

  /** `lastSeenAt` is when it last worked, so that a paired account is still known as one after a restart. */
  #keep(id: string, connector: Connector, { status, lastError, displayName, lastSuccessAt }: SessionState) {
    const { store, log } = this.#dependencies
    try {
      const account = store.getAccount(id)
      if (account) store.upsertAccount({ ...account, status, lastError, displayName, lastSeenAt: lastSuccessAt })
    } catch (error) {
      // A full disk must not end the account's connection for good.
      log(`[${id}] its state could not be stored: ${errorMessage(error)}`)
    }
    if (status !== 'connected') return
    this.#waiting.get(id)?.resolve(connector)
    this.#waiting.delete(id)
  }

  /** It may have been connected when the daemon ended. */
  #noteMissingCredentials(account: ExternalChannelAccount): Result {
    const error = 'The token or pairing of this account was not found.'
    this.#dependencies.store.upsertAccount({ ...account, status: 'disconnected', lastError: error })
    return { ok: false, error }
  }

  #inTurn<Value>(id: string, work: () => Promise<Value>): Promise<Value> {
    const run = (this.#turns.get(id) ?? Promise.resolve()).then(work)
    this.#turns.set(
      id,
      run.catch(() => {}),
    )
    return run
  }
}
