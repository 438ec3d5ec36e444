import type { CliSessions } from '../services/cli-services.ts'
import type { Attempt } from './attempt.ts'

type Dependencies = {
  broadcastConnectorStates: () => void
  /** Their CLIs learn of the connectors' tools when they start. */
  cliManagers: Pick<CliSessions, 'notifyConnectorStateChanged'>[]
  attempt: Attempt
}

/** Tells those that keep connectors of their own when one has changed. */
export function createConnectorUpdates(dependencies: Dependencies) {
  const { broadcastConnectorStates, cliManagers, attempt } = dependencies
  function notifyCliConnectorStateChanged() {
    for (const manager of cliManagers) {
      attempt('[connectors] a coding CLI was not told', () => manager.notifyConnectorStateChanged())
    }
  }
  return {
    notifyCliConnectorStateChanged,
    /** After a service was connected or disconnected. */
    connectorsChanged(): void {
      broadcastConnectorStates()
      notifyCliConnectorStateChanged()
    },
  }
}
