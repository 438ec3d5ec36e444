import type { ExternalChannels } from '../channels/index.ts'
import type { Attempt } from './attempt.ts'

type Dependencies = {
  externalChannels: ExternalChannels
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
    const { externalChannels, hasMainWindow, onChange, attempt } = this.#dependencies
    this.stopExternalChannelWatcher()
    if (!hasMainWindow()) return
    attempt('[external-channel] failed to start watcher', () => {
      this.#close = externalChannels.watchForChanges(onChange)
    })
  }

  stopExternalChannelWatcher(): void {
    const close = this.#close
    this.#close = null
    if (close) this.#dependencies.attempt('[external-channel] failed to close watcher', close)
  }
}
