import { isDeepStrictEqual } from 'node:util'
import type { CustomApiDiscovery } from '../../window-bridge/providers.ts'
import { type ListModels, requestModelList } from './custom-api-checks.ts'

const MAX_LIST_AGE_MS = 60_000

/**
 * The list that an endpoint gave last. Users mostly save many models of one endpoint, one after the other, and its list may
 * be long.
 */
export class RecentModelList {
  readonly #now: () => number
  #latest: { endpoint: CustomApiDiscovery; list: Awaited<ReturnType<ListModels>>; until: number } | null = null

  constructor(now: () => number) {
    this.#now = now
  }

  readonly request: ListModels = async (endpoint) => {
    const list = await requestModelList(endpoint)
    this.#latest = list.ok ? { endpoint, list, until: this.#now() + MAX_LIST_AGE_MS } : null
    return list
  }

  readonly recall: ListModels = async (endpoint) => {
    const latest = this.#latest
    const isThere = latest && this.#now() < latest.until && isDeepStrictEqual(latest.endpoint, endpoint)
    return isThere ? latest.list : this.request(endpoint)
  }
}
