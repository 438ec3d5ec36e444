import type { ConnectorManager } from '../connectors/index.ts'
import type { CliSessions } from '../services/cli-services.ts'
import type { OrbHost } from '../services/extension-services.ts'
import type { Attempt } from './attempt.ts'

type Dependencies = {
  connectorManager: ConnectorManager
  orbHost: OrbHost
  /** Their CLIs read the connectors from a file that each of them writes. */
  cliManagers: CliSessions[]
  attempt: Attempt
}

/** Tells those that keep connectors of their own when one has changed. */
export function createConnectorUpdates({ connectorManager, orbHost, cliManagers, attempt }: Dependencies) {
  return {
    async refreshConnectorToken(connectorId: string): Promise<string | null> {
      const token = await connectorManager.refreshAccessToken(connectorId)
      attempt('[orbs] connectors not renewed', () =>
        orbHost.setContext({ connectors: connectorManager.listPublicStates() }),
      )
      return token
    },
    notifyCliConnectorStateChanged(): void {
      for (const manager of cliManagers) {
        attempt('[connectors] a coding CLI was not told', () => manager.notifyConnectorStateChanged())
      }
    },
  }
}
