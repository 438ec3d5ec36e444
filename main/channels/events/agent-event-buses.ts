import { AgentEventBus } from './agent-event-bus.ts'

type Dependencies = {
  /** The file of the mounted account. */
  locateFile: () => string
  now: () => number
  log: (message: string) => void
}

/**
 * Each account has a bus of its own. Whoever starts something keeps the bus that it started with: asked for again after a
 * change of accounts, its result would reach the next user.
 */
export class AgentEventBuses {
  readonly #dependencies: Dependencies
  #bus: AgentEventBus | undefined

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  getAgentEventBus(): AgentEventBus {
    const { locateFile, now, log } = this.#dependencies
    this.#bus ??= new AgentEventBus({ databasePath: locateFile(), now, log })
    return this.#bus
  }

  closeAgentEventBus(): void {
    this.#bus?.close()
    this.#bus = undefined
  }
}
