import type { Attempt } from './attempt.ts'

export interface ExternalChannels {
  hasExternalChannelAccounts(): boolean
  /** Calls back when the messaging daemon has stored something new, until the returned function is called. */
  watchForChanges(databasePath: string, onChange: () => void): () => void
}

type Dependencies = {
  externalChannels: ExternalChannels
  locateDatabase: () => string
  hasMainWindow: () => boolean
  onChange: () => void
  attempt: Attempt
}

/** Tells the overlay when the messaging daemon has stored something new for the mounted account. */
export class ExternalChannelWatcher {
  readonly #dependencies: Dependencies
  #close: (() => void) | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  startExternalChannelWatcher(): void {
    const { externalChannels, locateDatabase, hasMainWindow, onChange, attempt } = this.#dependencies
    this.stopExternalChannelWatcher()
    if (!hasMainWindow()) return
    attempt('[external-channel] failed to start watcher', () => {
      this.#close = externalChannels.watchForChanges(locateDatabase(), onChange)
    })
  }

  stopExternalChannelWatcher(): void {
    const close = this.#close
    this.#close = null
    if (close) this.#dependencies.attempt('[external-channel] failed to close watcher', close)
  }
}
