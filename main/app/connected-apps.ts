/*
 * Joins the connected connectors with the cached Pipedream apps of the current account. `list`
 * never waits: it answers with what is there and starts `refresh` when the cache is too old or
 * belongs to another account, so a later call sees the new apps.
 */
import type { Attempt } from './attempt.ts'

const MAX_AGE_MS = 10_000

type Dependencies = {
  connectorManager: { listStates(): { id: string; connected: boolean }[] }
  pipedreamApps: { getConnectedPipedreamApps(accountId: string): Promise<string[]> }
  getCurrentAccountId: () => string
  now: () => number
  attempt: Attempt
}

/**
 * The connectors and Pipedream apps that agents may use. Agents need the list at once, so the apps come from a cache that
 * is renewed behind their back.
 */
export class ConnectedApps {
  readonly #dependencies: Dependencies
  /**
   * Replaced as a whole, so that apps, account and time always belong together.
   */
  #pipedreamAppsCache = { apps: [] as string[], accountId: '', fetchedAt: 0 }

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  list(): string[] {
    const { connectorManager, getCurrentAccountId, now } = this.#dependencies
    const { apps, accountId, fetchedAt } = this.#pipedreamAppsCache
    const ofThisAccount = accountId === getCurrentAccountId()
    if (!ofThisAccount || now() - fetchedAt > MAX_AGE_MS) this.refresh()
    const connectors = connectorManager.listStates().filter(({ connected }) => connected)
    // The set drops an app that both sources name, and apps fetched for another account are left
    // out.
    return [...new Set([...connectors.map(({ id }) => id), ...(ofThisAccount ? apps : [])])]
  }

  refresh(): Promise<void> {
    const { pipedreamApps, getCurrentAccountId, now, attempt } = this.#dependencies
    // Read before the wait, so that an answer arriving after a switch is still filed under the
    // account it was fetched for.
    const accountId = getCurrentAccountId()
    return attempt('pipedream refresh failed', async () => {
      const apps = await pipedreamApps.getConnectedPipedreamApps(accountId)
      this.#pipedreamAppsCache = { apps, accountId, fetchedAt: now() }
    })
  }
}
