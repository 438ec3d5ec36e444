/**
 * Pipedream connects the user's accounts at thousands of services and sends requests on their behalf. It knows the user by
 * the id of the Tarvio account alone; so while nobody is signed in it is asked nothing that belongs to an account, or all
 * strangers would share one.
 */
import type { PipedreamAccount, PipedreamConnectToken } from '../../window-bridge/connectors.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { isNumber, isRecord, isText, recordOf } from '../../window-bridge/shapes.ts'
import { isUnanswered, MAY_BE_DONE, mayBeDone } from '../unanswered-act.ts'
import { type CloudWorker, PipedreamWorkerError } from './cloud-worker.ts'
import { headersFor, parseAddress } from './connector-providers.ts'
import { isSlackRefusal } from './slack-refusal.ts'
import { againWhenLimited } from './when-limited.ts'

const PROXY_TIMEOUT_MS = 30_000
const FAILED_CHECK_COUNTS_MS = 60_000

export type PipedreamProxyRequest = {
  appSlug: string
  url: string
  method?: string | undefined
  /** JSON or a form. */
  body?: string | undefined
}

/** `status` is the called service's, 0 when there is none. */
export type PipedreamProxyResult = { ok: boolean; status: number; body: string }

type Dependencies = {
  worker: Pick<CloudWorker, 'pipedreamRequest'>
  /** null while nobody is signed in. */
  getSignedInUserId: () => string | null
  now: () => number
  log: (message: string) => void
}

export class Pipedream {
  readonly #dependencies: Dependencies
  /** A check that failed counts for a minute, an answered one for good. */
  #check: { configured: boolean; until: number } | null = null
  #runningCheck: Promise<boolean> | null = null

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers at once: true until the worker has said otherwise. */
  isPipedreamConfigured(): boolean {
    const known = this.#knownConfigured()
    if (known === null) this.checkPipedreamConfigured()
    return known ?? true
  }

  /** The same, but waits for the worker's word. Never rejects. */
  async checkPipedreamConfigured(): Promise<boolean> {
    const known = this.#knownConfigured()
    if (known !== null) return known
    this.#runningCheck ??= this.#checkConfigured().finally(() => {
      this.#runningCheck = null
    })
    return this.#runningCheck
  }

  #knownConfigured(): boolean | null {
    return this.#check && this.#dependencies.now() < this.#check.until ? this.#check.configured : null
  }

  async #checkConfigured() {
    const { worker, now, log } = this.#dependencies
    try {
      const answer = await worker.pipedreamRequest('/configured')
      this.#check = { configured: isRecord(answer) && Boolean(answer.configured), until: Number.POSITIVE_INFINITY }
    } catch (error) {
      if (!this.#check) log(`refreshPipedreamConfigured failed: ${errorMessage(error)}`) // the next may fail for days
      this.#check = { configured: false, until: now() + FAILED_CHECK_COUNTS_MS }
    }
    return this.#check.configured
  }

  /** Each app once; null when the worker did not tell. */
  async getConnectedPipedreamApps(): Promise<string[] | null> {
    const accounts = await this.listConnectedAccounts()
    return accounts && [...new Set(accounts.map((account) => account.app_slug))]
  }

  /** null when the worker did not tell. */
  async listConnectedAccounts(): Promise<PipedreamAccount[] | null> {
    const { worker, getSignedInUserId, log } = this.#dependencies
    const userId = getSignedInUserId()
    if (!userId) return null
    try {
      const answer = await worker.pipedreamRequest(`/accounts?externalUserId=${encodeURIComponent(userId)}`)
      return isRecord(answer) && Array.isArray(answer.items) ? answer.items.filter(isAccount) : null
    } catch (error) {
      log(`listConnectedAccounts error: ${errorMessage(error)}`)
      return null
    }
  }

  /** Lets a page in the browser connect an account; null when there is none. */
  async createConnectToken(): Promise<PipedreamConnectToken | null> {
    const { worker, getSignedInUserId, log } = this.#dependencies
    const externalUserId = getSignedInUserId()
    if (!externalUserId) return null
    try {
      const answer = await worker.pipedreamRequest('/connect-token', { method: 'POST', body: { externalUserId } })
      if (!isRecord(answer) || !isText(answer.token) || !answer.token) return null
      const { token, expiresAt, connectLinkUrl } = answer
      return {
        token,
        expires_at: isText(expiresAt) ? expiresAt : '',
        connect_link_url: isText(connectLinkUrl) ? connectLinkUrl : '',
      }
    } catch (error) {
      log(`createConnectToken failed: ${errorMessage(error)}`)
      return null
    }
  }

  /** Answers whether Pipedream has confirmed it. */
  async disconnectPipedreamAccount(accountId: string): Promise<boolean> {
    const { worker, getSignedInUserId, log } = this.#dependencies
    if (!getSignedInUserId()) return false
    try {
      const path = `/accounts/${encodeURIComponent(accountId)}`
      const answer = await worker.pipedreamRequest(path, { method: 'DELETE' })
      return isRecord(answer) && answer.ok === true
    } catch (error) {
      const isGone = error instanceof PipedreamWorkerError && error.status === 404
      if (!isGone) log(`disconnect error: ${errorMessage(error)}`)
      return false
    }
  }

  /** Sends a request to a service with the user's access to it. Never rejects. */
  pipedreamProxyRequest(request: PipedreamProxyRequest): Promise<PipedreamProxyResult> {
    const userId = this.#dependencies.getSignedInUserId()
    return againWhenLimited(() => this.#sendProxyRequest(userId, request))
  }

  async #sendProxyRequest(
    externalUserId: string | null,
    { appSlug, ...request }: PipedreamProxyRequest,
  ): Promise<PipedreamProxyResult> {
    const { worker, getSignedInUserId } = this.#dependencies
    if (!externalUserId || externalUserId !== getSignedInUserId()) {
      return { ok: false, status: 0, body: 'Nobody is signed in to Tarvio' }
    }
    const { method, body } = request
    const url = parseAddress(request.url)?.href ?? request.url
    const doubt = { ok: false, status: 0, body: `${appSlug} gave no answer. ${MAY_BE_DONE}` }
    try {
      const answer = await worker.pipedreamRequest('/proxy', {
        method: 'POST',
        body: { externalUserId, accountSlug: appSlug, url, method, body, headers: headersFor(url, body) },
        timeoutMs: PROXY_TIMEOUT_MS,
      })
      if (!isRecord(answer)) return { ok: false, status: 0, body: 'Empty response from worker' }
      const text = isText(answer.body) ? answer.body : ''
      if (isSlackRefusal(url, text)) return { ok: false, status: 401, body: text }
      const status = isNumber(answer.status) ? answer.status : 0
      return isUnanswered(status, method) ? doubt : { ok: Boolean(answer.ok), status, body: text }
    } catch (error) {
      const isWorkers = error instanceof PipedreamWorkerError
      const hasDoubt = isWorkers && (mayBeDone(error.cause, method) || isUnanswered(error.status, method))
      return hasDoubt ? doubt : { ok: false, status: 0, body: errorMessage(error) }
    }
  }
}

/** What the worker lists; nothing when its answer has another shape. */
export function listItems(answer: unknown): unknown[] {
  return isRecord(answer) && Array.isArray(answer.items) ? answer.items : []
}

const isAccountRecord = recordOf<Pick<PipedreamAccount, 'id' | 'app_slug'>>({ id: isText, app_slug: isText })

function isAccount(item: unknown): item is PipedreamAccount {
  return isAccountRecord(item) && item.app_slug !== ''
}
