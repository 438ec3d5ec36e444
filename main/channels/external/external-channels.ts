import { errorMessage } from '../../../window-bridge/result.ts'
import { ExternalChannelStore } from './external-channel-store.ts'

const CHECK_INTERVAL_MS = 2_000

type Dependencies = {
  /** The file of the mounted account. */
  locateFile: () => string
  now: () => number
  log: (message: string) => void
}

/** What the app itself wants to know of the database that it shares with the messaging daemon. */
export class ExternalChannels {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Whoever opens it closes it. */
  openStore(): ExternalChannelStore {
    const { locateFile, now, log } = this.#dependencies
    return new ExternalChannelStore({ path: locateFile(), now, log })
  }

  hasExternalChannelAccounts(): boolean {
    const store = this.openStore()
    try {
      return store.listAccounts().length > 0
    } finally {
      store.close()
    }
  }

  /** Calls back when the messaging daemon has stored something new, until the returned function is called. */
  watchForChanges(onChange: () => void): () => void {
    const store = this.openStore()
    let lastSeen: number | undefined
    let isFailing = false
    const check = () => {
      try {
        const newest = store.maxReceivedAt()
        const isNew = lastSeen !== undefined && newest > lastSeen
        lastSeen = Math.max(newest, lastSeen ?? 0)
        isFailing = false
        if (isNew) onChange()
      } catch (error) {
        // The file may be locked for a while, and one line says so.
        if (!isFailing) this.#dependencies.log(`[external-channel] cannot be read, trying on: ${errorMessage(error)}`)
        isFailing = true
      }
    }
    check()
    const timer = setInterval(check, CHECK_INTERVAL_MS)
    return () => {
      clearInterval(timer)
      store.close()
    }
  }
}
