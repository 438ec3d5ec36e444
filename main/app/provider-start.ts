import type { CustomApiStore } from '../providers/custom-api-store.ts'
import type { ProviderManager } from '../providers/provider-manager.ts'
import type { Attempt } from './attempt.ts'

type Dependencies = {
  providerManager: Pick<ProviderManager, 'initialize' | 'registerCustomApi'>
  customApiStore: Pick<CustomApiStore, 'list'>
  attempt: Attempt
  log: (message: string) => void
}

/** Prepares the model providers of the mounted account, and the user's own endpoints with them. */
export class ProviderStart {
  readonly #dependencies: Dependencies
  #initialized = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  initProvidersOnce(reason: string): void {
    if (this.#initialized) return
    this.#initialized = true
    const { providerManager, customApiStore, attempt, log } = this.#dependencies
    log(`[providers] initializing (${reason})`)
    attempt('[providers] initialization failed', () => providerManager.initialize())
    attempt('[custom-api] stored endpoints cannot be read', () => {
      for (const endpoint of customApiStore.list()) {
        attempt(`[custom-api] register failed ${endpoint.name}`, () => {
          providerManager.registerCustomApi(endpoint)
          log(`[custom-api] registered ${endpoint.name} (${endpoint.id})`)
        })
      }
    })
  }

  /** After a change of account the next call prepares the new account's providers. */
  forget(): void {
    this.#initialized = false
  }
}
