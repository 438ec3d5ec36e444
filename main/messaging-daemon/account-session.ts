/** Keeps one account connected, as long as that can succeed. */
import { errorMessage } from '../../window-bridge/result.ts'
import { BusyError, type Connector, type ConnectorHost, FinalError } from './connector.ts'
import { createRetryTimes, pause } from './pause.ts'

/** A connection that ends sooner is taken for one of many that will. */
const STABLE_MS = 60_000

export type SessionState = {
  status: 'connected' | 'reconnecting' | 'pairing' | 'disconnected' | 'stopped'
  lastError: string | null
  displayName: string | null
  lastSuccessAt: number | null
  nextRetryAt: number | null
}

type Dependencies = {
  connector: Connector
  receive: ConnectorHost['receive']
  /** What is known of the account from earlier sessions. */
  known: Pick<SessionState, 'displayName' | 'lastSuccessAt'>
  onChange: (state: SessionState) => void
  now: () => number
  log: (message: string) => void
}

export class AccountSession {
  readonly #dependencies: Dependencies
  readonly #ending = new AbortController()
  readonly #ended: Promise<void>
  #state: SessionState
  /** What a phone has to scan. */
  pairingCode: string | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#state = { status: 'reconnecting', lastError: null, nextRetryAt: null, ...dependencies.known }
    dependencies.onChange(this.#state)
    this.#ended = this.#serve(this.#ending.signal)
  }

  get connector(): Connector {
    return this.#dependencies.connector
  }

  get state(): SessionState {
    return this.#state
  }

  async close(): Promise<void> {
    this.#ending.abort()
    await this.#ended
  }

  async #serve(signal: AbortSignal) {
    const { connector, now } = this.#dependencies
    const host = this.#createHost()
    const retryTimes = createRetryTimes()
    let wasShort = false
    while (!signal.aborted) {
      const startedAt = now()
      const failure = await connector.run(host, signal).then(
        () => null,
        (error: unknown) => ({ error }),
      )
      if (signal.aborted) return
      const isShort = now() - startedAt < STABLE_MS
      if (!isShort) retryTimes.reset()
      if (failure) {
        if (failure.error instanceof FinalError) return this.#noteFailure(failure.error, null)
        const { retryAfterMs = 0 } = failure.error instanceof BusyError ? failure.error : {}
        const retryMs = Math.max(retryTimes.next(), retryAfterMs)
        this.#noteFailure(failure.error, now() + retryMs)
        await pause(retryMs, signal)
      } else if (isShort && wasShort) await pause(retryTimes.next(), signal)
      wasShort = isShort
    }
  }

  #createHost(): ConnectorHost {
    const { receive, now } = this.#dependencies
    return {
      connected: (displayName) => {
        this.pairingCode = null
        this.#change({ status: 'connected', displayName, lastError: null, lastSuccessAt: now(), nextRetryAt: null })
      },
      succeeded: () => {
        this.#state = { ...this.#state, lastSuccessAt: now() }
      },
      pairing: (code) => {
        this.pairingCode = code
        // An earlier pairing is gone, and connecting anew would not bring it back.
        const isNew = this.#state.status !== 'pairing'
        if (isNew) this.#change({ status: 'pairing', lastSuccessAt: null, nextRetryAt: null })
      },
      receive,
    }
  }

  /** `nextRetryAt` is null when trying again would not help. */
  #noteFailure(error: unknown, nextRetryAt: number | null) {
    const lastError = errorMessage(error) // and nothing else of it, since it may hold a token
    this.#dependencies.log(lastError)
    this.pairingCode = null
    this.#change({ status: nextRetryAt === null ? 'disconnected' : 'reconnecting', lastError, nextRetryAt })
  }

  #change(changes: Partial<SessionState>) {
    this.#state = { ...this.#state, ...changes }
    if (!this.#ending.signal.aborted) this.#dependencies.onChange(this.#state)
  }
}
