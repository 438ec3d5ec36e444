/** Keeps one account connected, as long as that can succeed. */
import { errorMessage } from '../../window-bridge/result.ts'
import { BusyError, type Connector, type ConnectorHost, FinalError } from './connector.ts'
import { createRetryTimes, pause } from './pause.ts'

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
    const { connector, receive, now, log } = this.#dependencies
    const retryTimes = createRetryTimes()
    const host: ConnectorHost = {
      connected: (displayName) => {
        retryTimes.reset()
        this.pairingCode = null
        this.#change({ status: 'connected', displayName, lastError: null, lastSuccessAt: now(), nextRetryAt: null })
      },
      succeeded: () => {
        this.#state = { ...this.#state, lastSuccessAt: now() }
      },
      pairing: (code) => {
        this.pairingCode = code
        if (code && this.#state.status !== 'pairing') this.#change({ status: 'pairing', nextRetryAt: null })
      },
      receive,
    }
    while (!signal.aborted) {
      try {
        await connector.run(host, signal)
      } catch (error) {
        if (signal.aborted) break
        const lastError = errorMessage(error) // and nothing else of it, since it may hold a token
        log(lastError)
        this.pairingCode = null
        if (error instanceof FinalError) return this.#change({ status: 'disconnected', lastError, nextRetryAt: null })
        const retryMs = Math.max(retryTimes.next(), error instanceof BusyError ? error.retryAfterMs : 0)
        this.#change({ status: 'reconnecting', lastError, nextRetryAt: now() + retryMs })
        await pause(retryMs, signal)
      }
    }
  }

  #change(changes: Partial<SessionState>) {
    this.#state = { ...this.#state, ...changes }
    if (!this.#ending.signal.aborted) this.#dependencies.onChange(this.#state)
  }
}
