import type { Attempt } from '../app/attempt.ts'
import type { ConnectorManager } from './connector-manager.ts'
import type { Pipedream } from './pipedream.ts'

const MAX_AGE_MS = 10_000

type Dependencies = {
  connectorManager: Pick<ConnectorManager, 'listPublicStates'>
  pipedream: Pick<Pipedream, 'checkPipedreamConfigured' | 'getConnectedPipedreamApps'>
  getCurrentAccountId: () => string
  now: () => number
  attempt: Attempt
}

/**
 * The connectors and Pipedream apps that chats and agents may use. They need the list at once, so the apps come from a cache
 * that is renewed behind their back.
 */
export class ConnectedApps {
  readonly #dependencies: Dependencies
  #tellOfChange = () => {}
  #pipedreamApps = { slugs: [] as string[], accountId: '', fetchedAt: Number.NEGATIVE_INFINITY }

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  list(): string[] {
    const { fetchedAt } = this.#ofThisAccount()
    if (this.#dependencies.now() - fetchedAt > MAX_AGE_MS) this.refresh()
    const connectors = this.#dependencies.connectorManager.listPublicStates().filter(({ connected }) => connected)
    return [...new Set([...connectors.map(({ id }) => id), ...this.listPipedreamApps()])]
  }

  /** Their slugs, as they were found last. */
  listPipedreamApps(): string[] {
    return this.#ofThisAccount().slugs
  }

  /** The user has connected an app, or cut one off. */
  onChange(tell: () => void): void {
    this.#tellOfChange = tell
  }

  /** A failure leaves the list as it is. */
  refresh(): Promise<void> {
    const { pipedream, getCurrentAccountId, now, attempt } = this.#dependencies
    return attempt('pipedream refresh failed', async () => {
      const accountId = getCurrentAccountId()
      if (!(await pipedream.checkPipedreamConfigured())) return
      const slugs = await pipedream.getConnectedPipedreamApps()
      if (accountId !== getCurrentAccountId()) return
      const known = this.#ofThisAccount()
      this.#pipedreamApps = { slugs: slugs ?? known.slugs, accountId, fetchedAt: now() }
      const isKnown = new Set(slugs).symmetricDifference(new Set(known.slugs)).size === 0
      if (slugs && !isKnown && known.fetchedAt >= 0) this.#tellOfChange()
    })
  }

  #ofThisAccount() {
    const accountId = this.#dependencies.getCurrentAccountId()
    if (this.#pipedreamApps.accountId !== accountId) {
      this.#pipedreamApps = { slugs: [], accountId, fetchedAt: Number.NEGATIVE_INFINITY }
    }
    return this.#pipedreamApps
  }
}
