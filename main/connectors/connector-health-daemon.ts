/**
 * Finds out which connected services no longer work, before a model or the user runs into it: a look at what is known every
 * few minutes, and a small request to the service itself before its first use and after each connect.
 */
import type { ConnectorState, PipedreamAccount } from '../../window-bridge/connectors.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { outsideAddress } from '../outside-address.ts'
import type { ConnectorManager } from './connector-manager.ts'
import { headersFor } from './connector-providers.ts'
import type { Pipedream } from './pipedream.ts'
import { healthKeyOf, pipedreamSlugOf } from './pipedream-slugs.ts'
import { withTrueStatus } from './slack-refusal.ts'
import { isLimited } from './when-limited.ts'

const FIRST_POLL_DELAY_MS = 10_000
const POLL_INTERVAL_MS = 300_000
const PROBE_TIMEOUT_MS = 10_000
const UNANSWERED_PROBE_COUNTS_MS = 60_000
const HOUR_MS = 3_600_000

export type ConnectorHealth = {
  /** The connector's id, or `pd:` with the slug of an app that Pipedream connects. */
  connectorId: string
  /** `stale` may pass by itself; `dead` needs the user. */
  state: NonNullable<ConnectorState['health']>
  lastChecked: number
  lastError?: string
}

type HealthRecord = ConnectorHealth & {
  /** After that nothing is known again. */
  until?: number
  /** Pipedream has said so, and may say otherwise later. */
  isPipedreams?: boolean
  /** When the user has connected the service of which this was found. */
  connectedAt: number | null
}
type Finding = Pick<HealthRecord, 'state' | 'lastError' | 'isPipedreams'> & { isUnanswered?: boolean }

type AccountListing = ReturnType<Pipedream['listConnectedAccounts']>

type Dependencies = {
  connectorManager: Pick<ConnectorManager, 'listStates' | 'ensureFreshAccessToken'>
  pipedream: Pick<Pipedream, 'checkPipedreamConfigured' | 'listConnectedAccounts' | 'pipedreamProxyRequest'>
  fetch: typeof globalThis.fetch
  now: () => number
  log: (message: string) => void
}

export class ConnectorHealthDaemon {
  readonly #dependencies: Dependencies
  readonly #listeners: (() => void)[] = []
  #timers: NodeJS.Timeout[] = []
  /** Of the mounted account. What is still being found out for another one ends up in that one's. */
  #account = { health: new Map<string, HealthRecord>(), probes: new Map<string, Promise<void>>() }
  #hasChanged = false

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Called when a service has begun or ceased to work. */
  onChange(run: () => void): void {
    this.#listeners.push(run)
  }

  start(): void {
    if (this.#timers.length > 0) return
    const poll = () => void this.poll()
    this.#timers = [setTimeout(poll, FIRST_POLL_DELAY_MS).unref(), setInterval(poll, POLL_INTERVAL_MS).unref()]
    this.#dependencies.log('started (poll every 5m)')
  }

  stop(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    this.#timers = []
  }

  getHealth(key: string): ConnectorHealth {
    const record = this.#account.health.get(key)
    const isKnown = record && (record.until === undefined || this.#dependencies.now() < record.until)
    return isKnown ? record : { connectorId: key, state: 'unknown', lastChecked: 0 }
  }

  /** Asks the service itself, once for each process unless no answer came. */
  async probeOnFirstUse(key: string): Promise<ConnectorHealth> {
    const { probes, health } = this.#account
    const record = health.get(key)
    if (record && this.getHealth(key).state === 'unknown') probes.delete(key)
    // For a coding CLI that lives on, the user connects a service anew in another process, or at Pipedream.
    if (record && (record.isPipedreams || record.connectedAt !== this.#findConnection(key))) this.forget(key)
    await this.#probe(key)
    this.#announce()
    return this.getHealth(key)
  }

  /** After the user has connected the service anew, or when it has refused their access. */
  async forceRecheck(key: string): Promise<ConnectorHealth> {
    this.forget(key)
    await this.#probe(key)
    this.#hasChanged = true
    this.#announce()
    return this.getHealth(key)
  }

  /** After the user has disconnected the service: it may still be there through Pipedream. */
  forget(key: string): void {
    this.#account.probes.delete(key)
    if (this.#account.health.delete(key)) this.#hasChanged = true
  }

  resetForAccountProfile(): void {
    this.#account = { health: new Map(), probes: new Map() }
  }

  /** Pipedream's accounts are being listed, perhaps because the user has just mended one. */
  async noticeAccounts(listing: AccountListing): Promise<void> {
    await this.#judgeAccounts(listing)
    this.#announce()
  }

  /** Never rejects. */
  async poll(): Promise<void> {
    await this.#readPipedreamsWord()
    this.#judgeExpiry()
    const { health } = this.#account
    const unanswered = [...health.keys()].filter((key) => this.getHealth(key).state === 'unknown')
    await Promise.all(unanswered.map((key) => this.#probeAgain(key)))
    this.#announce()
  }

  async #readPipedreamsWord() {
    const { pipedream } = this.#dependencies
    if (await pipedream.checkPipedreamConfigured()) await this.#judgeAccounts(pipedream.listConnectedAccounts())
  }

  async #judgeAccounts(listing: AccountListing) {
    const account = this.#account
    const accounts = await listing
    if (!accounts || account !== this.#account) return
    const keysOf = (apps: PipedreamAccount[]) => new Set(apps.map((app) => healthKeyOf(app.app_slug)))
    const working = keysOf(accounts.filter(({ healthy }) => healthy !== false))
    // An account that is broken there stays when the user connects the service once more, with or without Pipedream.
    const broken = keysOf(accounts).difference(working).difference(this.#listOwnAccess())
    for (const key of broken) {
      if (this.getHealth(key).state !== 'stale') this.#set(account, key, UNHEALTHY_AT_PIPEDREAM)
    }
    for (const key of working) {
      const { state } = this.getHealth(key)
      if (state === 'unknown' && !account.health.has(key)) this.#set(account, key, { state: 'healthy' })
      else if (state !== 'healthy' && account.health.get(key)?.isPipedreams) await this.#probeAgain(key)
    }
  }

  /** The services to which the user has signed in without Pipedream. */
  #listOwnAccess(): Set<string> {
    const states = this.#dependencies.connectorManager.listStates()
    return new Set(states.filter(({ connected, accessToken }) => connected && accessToken).map(({ id }) => id))
  }

  /** Of tokens that nothing renews. */
  #judgeExpiry() {
    const { connectorManager, now } = this.#dependencies
    for (const { id, accessToken, tokenExpiresAt, refreshToken } of connectorManager.listStates()) {
      if (!accessToken || tokenExpiresAt === null || refreshToken) continue
      const remaining = tokenExpiresAt - now()
      const { state } = this.getHealth(id)
      if (remaining <= 0) {
        if (state !== 'dead') this.#set(this.#account, id, EXPIRED)
      } else if (remaining < HOUR_MS && state !== 'stale') this.#set(this.#account, id, EXPIRES_SOON)
    }
  }

  #probeAgain(key: string) {
    this.forget(key)
    return this.#probe(key)
  }

  /** Never rejects. Asked again, it answers the first time's. */
  #probe(key: string): Promise<void> {
    const account = this.#account
    const earlier = account.probes.get(key)
    if (earlier) return earlier
    const probe: Promise<void> = this.#askService(key)
      .catch(
        (error): Finding => ({ state: 'stale', lastError: `Probe failed: ${errorMessage(error)}`, isUnanswered: true }),
      )
      .then((finding) => {
        // The user may have connected the service anew meanwhile, and what was found says nothing of that.
        if (finding && account.probes.get(key) === probe) this.#set(account, key, finding)
      })
    account.probes.set(key, probe)
    return probe
  }

  /** null where there is nothing to ask. */
  async #askService(key: string): Promise<Finding | null> {
    const { connectorManager, pipedream, fetch, log } = this.#dependencies
    const url = CONNECTOR_PROBE_URLS.get(key) ?? CONNECTOR_PROBE_URLS.get(`pd:${key}`)
    if (!url) return null
    log(`probing ${key} → ${url}`)
    const token = await connectorManager.ensureFreshAccessToken(key)
    if (token) {
      const answer = await fetch(outsideAddress(url), {
        headers: { authorization: `Bearer ${token}`, ...headersFor(url) },
        signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
      })
      const response = await withTrueStatus(url, answer)
      const { ok, status } = response
      // Who has asked too often is known to the service.
      if (ok || (await isLimited(response))) return { state: 'healthy' }
      if (isRefusal(status)) {
        const lastError = `API returned ${status} — token rejected`
        return { state: 'dead', lastError, isUnanswered: this.#awaitsRenewal(key) }
      }
    }
    const appSlug = pipedreamSlugOf(key)
    const asksPipedream = appSlug !== undefined && (await pipedream.checkPipedreamConfigured())
    if (asksPipedream) {
      const { ok, status } = await pipedream.pipedreamProxyRequest({ appSlug, url })
      if (ok) return { state: 'healthy' }
      if (isRefusal(status)) {
        const lastError = `API returned ${status} via Pipedream — re-authentication required`
        return { state: 'dead', lastError, isPipedreams: true }
      }
    }
    return token || asksPipedream
      ? { state: 'stale', lastError: 'API unreachable — may be a temporary issue', isUnanswered: true }
      : { state: 'dead', lastError: 'No OAuth token and no Pipedream connection', isUnanswered: true }
  }

  /** Whether the token has ended and could still be renewed: the network may only have been away for that. */
  #awaitsRenewal(key: string): boolean {
    const state = this.#findState(key)
    return Boolean(
      state?.refreshToken && state.tokenExpiresAt !== null && state.tokenExpiresAt <= this.#dependencies.now(),
    )
  }

  #findConnection(key: string): number | null {
    return this.#findState(key)?.connectedAt ?? null
  }

  #findState(key: string) {
    return this.#dependencies.connectorManager.listStates().find(({ id }) => id === key)
  }

  #set({ health }: { health: Map<string, HealthRecord> }, key: string, { isUnanswered, ...finding }: Finding) {
    const { now, log } = this.#dependencies
    const { state, lastError } = finding
    log(`${key}: ${state}${lastError ? ` (${lastError})` : ''}`)
    health.set(key, {
      connectorId: key,
      lastChecked: now(),
      connectedAt: this.#findConnection(key),
      ...finding,
      ...(isUnanswered && { until: now() + UNANSWERED_PROBE_COUNTS_MS }),
    })
    if (state !== 'healthy') this.#hasChanged = true
  }

  #announce() {
    if (!this.#hasChanged) return
    this.#hasChanged = false
    for (const run of this.#listeners) run()
  }
}

function isRefusal(status: number) {
  return status === 401 || status === 403
}

const UNHEALTHY_AT_PIPEDREAM: Finding = {
  state: 'stale',
  lastError: 'Account marked unhealthy by Pipedream — re-authentication required',
  isPipedreams: true,
}
const EXPIRED: Finding = {
  state: 'dead',
  lastError: 'OAuth token expired with no refresh token — re-authentication required',
}
const EXPIRES_SOON: Finding = { state: 'stale', lastError: 'OAuth token expires soon with no refresh token' }

/** A small request that needs the user's access. */
const CONNECTOR_PROBE_URLS = new Map([
  ['gmail', 'https://gmail.googleapis.com/gmail/v1/users/me/profile'],
  ['calendar', 'https://www.googleapis.com/calendar/v3/users/me/calendarList?maxResults=1'],
  ['drive', 'https://www.googleapis.com/drive/v3/about?fields=user'],
  ['classroom', 'https://classroom.googleapis.com/v1/courses?pageSize=1'],
  ['pd:trello', 'https://api.trello.com/1/members/me?fields=id'],
  ['pd:slack', 'https://slack.com/api/auth.test'],
  ['pd:notion', 'https://api.notion.com/v1/users/me'],
  ['pd:github', 'https://api.github.com/user'],
])
