import type { SystemHost } from '../../../desktop/desktop-shell.ts'
import type { McpAddress, McpAuthEvent, McpServerConfig } from '../../../window-bridge/mcp-servers.ts'
import { errorMessage } from '../../../window-bridge/result.ts'
import { type BrowserReply, LINK_REPLIES, linkReply, runBrowserFlow } from '../../app/sign-in/browser-flow.ts'
import { openInDefaultBrowser } from '../../app/web-addresses.ts'
import type { McpClient } from '../mcp-client.ts'
import { AbortedError } from '../mcp-errors.ts'
import { classifyMcpError, describeFailure, SIGN_IN_REQUIRED } from '../status/classify-mcp-error.ts'
import type { McpServerStatuses } from '../status/mcp-server-statuses.ts'
import { ADDRESS_ERROR, isServerAddress } from '../transports/http-messages.ts'
import {
  AuthRefusedError,
  buildAuthorizationUrl,
  createVerifier,
  discoverAuthServer,
  type McpAuthServer,
  type McpOAuthClient,
  type McpTokens,
  registerClient,
  requestTokens,
  TOKEN_WANTED,
} from './auth-server.ts'
import { McpTokenFiles } from './mcp-token-files.ts'

const REFRESH_BEFORE_EXPIRY_MS = 300_000
const MIN_REFRESH_DELAY_MS = 1_000
/** Timers stand still while the computer sleeps, so the clock is looked at now and then. */
const MAX_TIMER_MS = 60_000
/** After a refresh that never reached its server. */
const RETRY_REFRESH_MS = 60_000

const ERRORS = {
  noListener: 'OAuth callback server: could not determine assigned port',
  timedOut: 'OAuth callback timed out after 5 minutes',
  stateMismatch: 'State mismatch',
}

type Dependencies = {
  mcpClient: Pick<McpClient, 'connect' | 'disconnect' | 'getConnectionState' | 'whenIdle'>
  mcpServerStatuses: Pick<McpServerStatuses, 'updateMcpStatus'>
  /** The home folder of whichever account is signed in. */
  locateFolder: () => string
  system: Pick<SystemHost, 'secrets' | 'openAddress'>
  fetch: typeof globalThis.fetch
  broadcastAuthEvent: (event: McpAuthEvent) => void
  now: () => number
  log: (message: string) => void
}

/** Throws when what is being done for a server is no longer wanted, or its account has left. */
type AssertWanted = () => void

/**
 * Connects MCP servers that ask for a sign-in, and keeps their tokens fresh. Everything here belongs to the account in which it
 * began: once another is signed in, nothing of it is stored or connected.
 */
export class McpOAuthManager {
  readonly #dependencies: Dependencies
  readonly #tokenFiles: McpTokenFiles
  /** Ends all that is being done for a server. */
  readonly #work = new Map<string, AbortController>()
  readonly #flows = new Map<string, Promise<McpTokens>>()
  /** What the browser shows for each sign-in under way. */
  readonly #signInPages = new Map<string, string>()
  readonly #refreshTimers = new Map<string, NodeJS.Timeout>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
    this.#tokenFiles = new McpTokenFiles({
      locateFolder: dependencies.locateFolder,
      secrets: dependencies.system.secrets,
      log: dependencies.log,
      onUndecryptable: (serverId) =>
        this.#announce(serverId, 'decrypt', 'Stored MCP credentials could not be decrypted — please reconnect'),
    })
  }

  /** Only what the user has just started may open a browser. Otherwise the server stands at `auth-required`. */
  async connectWithAuth(serverId: string, config: McpServerConfig, startedBy: 'user' | 'app'): Promise<void> {
    const { mcpClient, log } = this.#dependencies
    const assertWanted = this.#beginWork(serverId)
    const isConnected = mcpClient.getConnectionState(serverId) === 'connected'
    if (isConnected || config.transport === 'stdio' || config.authToken) {
      return this.#connect(serverId, config, assertWanted)
    }
    if (!isServerAddress(config.url)) throw new Error(ADDRESS_ERROR)

    const token = await this.#getValidToken(serverId, startedBy, assertWanted)
    try {
      assertWanted()
      if (token) return await this.#connectWithStoredToken(serverId, config, token, assertWanted)
      if (startedBy === 'app') return await this.#connect(serverId, config, assertWanted)
    } catch (error) {
      if (!isMcpAuthRejection(error)) throw error
      if (startedBy === 'app') {
        this.#announce(serverId, 'required', errorMessage(error))
        throw error
      }
      log(`cached token rejected for ${serverId}, rediscovering auth server`)
    }
    assertWanted()
    await this.#connectForUser(serverId, config, assertWanted)
  }

  /** Also ends a sign-in of the server that is under way. */
  cancelRefreshTimer(serverId: string): void {
    this.#stopTimer(serverId)
    this.#work.get(serverId)?.abort()
    this.#work.delete(serverId)
  }

  forget(serverId: string): void {
    this.cancelRefreshTimer(serverId)
    this.#tokenFiles.delete(serverId)
  }

  /** At an account switch and at quit. */
  shutdown(): void {
    for (const serverId of new Set([...this.#work.keys(), ...this.#refreshTimers.keys()])) {
      this.cancelRefreshTimer(serverId)
    }
  }

  // ---- connecting

  async #connectForUser(serverId: string, config: McpAddress, assertWanted: AssertWanted) {
    const { fetch, log } = this.#dependencies
    let authServer = await discoverAuthServer(config.url, fetch, log)
    assertWanted()
    // Many sites have a sign-in that is not meant for their MCP server; such a one takes no new programs.
    if (!authServer?.metadata.registration_endpoint) {
      try {
        return await this.#connect(serverId, config, assertWanted)
      } catch (error) {
        if (!isMcpAuthRejection(error)) throw error
        authServer ??= await discoverAuthServer(config.url, fetch, log)
        if (!authServer) throw new Error(TOKEN_WANTED)
      }
    }
    assertWanted()
    const { accessToken } = await this.#signIn(serverId, authServer, config.postAuthRedirectUrl, assertWanted)
    assertWanted()
    await this.#connectWithToken(serverId, config, accessToken, assertWanted)
  }

  /** Some servers don't say how long a token lasts, and take it no more before its time. */
  async #connectWithStoredToken(serverId: string, config: McpAddress, token: string, assertWanted: AssertWanted) {
    try {
      await this.#connectWithToken(serverId, config, token, assertWanted)
    } catch (error) {
      if (!isMcpAuthRejection(error)) throw error
      const renewed = await this.#refreshToken(serverId, token, assertWanted).catch(() => {
        throw error
      })
      await this.#connectWithToken(serverId, config, renewed.accessToken, assertWanted)
    }
  }

  async #connectWithToken(serverId: string, config: McpAddress, authToken: string, assertWanted: AssertWanted) {
    await this.#connect(serverId, { ...config, authToken }, assertWanted)
    const record = this.#tokenFiles.read(serverId)
    if (record?.refreshToken) this.#scheduleRefresh(serverId, { ...config, authToken }, record.expiresAt)
  }

  async #connect(serverId: string, config: McpServerConfig, assertWanted: AssertWanted) {
    const { mcpClient } = this.#dependencies
    await mcpClient.connect(serverId, config)
    try {
      assertWanted()
    } catch (error) {
      await mcpClient.disconnect(serverId)
      throw error
    }
  }

  #beginWork(serverId: string): AssertWanted {
    const { locateFolder } = this.#dependencies
    const work = this.#work.get(serverId) ?? new AbortController()
    this.#work.set(serverId, work)
    const folder = locateFolder()
    return () => {
      if (work.signal.aborted || folder !== locateFolder()) throw new AbortedError()
    }
  }

  // ---- the sign-in in the browser

  /** Calls that are made while one runs share it. Whoever asks again has closed the page, so it is opened anew. */
  async #signIn(
    serverId: string,
    authServer: McpAuthServer,
    successRedirectUrl: string | null | undefined,
    assertWanted: AssertWanted,
  ): Promise<McpTokens> {
    const running = this.#flows.get(serverId)
    const page = this.#signInPages.get(serverId)
    if (running && page) {
      this.#announce(serverId, 'required')
      await this.#openBrowser(serverId, page)
    }
    if (running) return running
    const flow = this.#runAuthFlow(serverId, authServer, successRedirectUrl, assertWanted).finally(() => {
      if (this.#flows.get(serverId) !== flow) return
      this.#flows.delete(serverId)
      this.#signInPages.delete(serverId)
    })
    this.#flows.set(serverId, flow)
    return flow
  }

  async #runAuthFlow(
    serverId: string,
    authServer: McpAuthServer,
    successRedirectUrl: string | null | undefined,
    assertWanted: AssertWanted,
  ): Promise<McpTokens> {
    const { fetch, now } = this.#dependencies
    this.#stopTimer(serverId)
    this.#requireSignIn(serverId)
    const verifier = createVerifier()
    let client: McpOAuthClient
    const result = await runBrowserFlow<McpTokens>(
      {
        callback: { host: '127.0.0.1', port: 0, path: '/callback' },
        buildAddress: async (redirectUri, state) => {
          client = await this.#findClient(serverId, authServer, redirectUri)
          return buildAuthorizationUrl({ ...authServer, clientId: client.clientId, redirectUri, state, verifier })
        },
        complete: async (code, redirectUri) => {
          this.#announce(serverId, 'exchanging')
          const grant = {
            grant_type: 'authorization_code',
            code,
            redirect_uri: redirectUri,
            code_verifier: verifier,
          } as const
          const tokens = await requestTokens({ ...authServer, client, grant }, fetch, now)
          assertWanted()
          const { metadata, resource } = authServer
          this.#tokenFiles.write({ serverId, authServer: metadata, resource, ...client, ...tokens })
          return { reply: replyWith(successRedirectUrl), value: tokens }
        },
        replies: LINK_REPLIES,
        errors: ERRORS,
      },
      { openExternal: (address) => this.#openBrowser(serverId, address), signal: this.#work.get(serverId)?.signal },
    )
    if (!result.success) {
      this.#announce(serverId, 'error', result.error)
      assertWanted()
      throw new Error(result.error)
    }
    this.#announce(serverId, 'complete')
    return result
  }

  /** Made known anew for each sign-in: the browser comes back to another port each time, and many servers compare it. */
  async #findClient(serverId: string, { metadata }: McpAuthServer, redirectUri: string): Promise<McpOAuthClient> {
    const stored = this.#tokenFiles.read(serverId)
    if (!metadata.registration_endpoint && stored?.authServer.issuer === metadata.issuer) return stored
    return registerClient(metadata, redirectUri, this.#dependencies.fetch)
  }

  async #openBrowser(serverId: string, address: string) {
    this.#announce(serverId, 'browser-open')
    let reason = 'it is no web address'
    const isOpen = await openInDefaultBrowser(this.#dependencies.system, address, (message) => {
      reason = message
    })
    if (!isOpen) throw new Error(`failed to open browser: ${reason}`)
    this.#signInPages.set(serverId, address)
    this.#announce(serverId, 'awaiting-code')
  }

  // ---- keeping tokens fresh

  /** null when the user has to sign in. */
  async #getValidToken(
    serverId: string,
    startedBy: 'user' | 'app',
    assertWanted: AssertWanted,
  ): Promise<string | null> {
    const { mcpServerStatuses, log } = this.#dependencies
    const record = this.#tokenFiles.read(serverId)
    if (!record?.accessToken) return null
    if (record.expiresAt - this.#dependencies.now() > REFRESH_BEFORE_EXPIRY_MS) return record.accessToken
    if (!record.refreshToken) return null
    try {
      return (await this.#refreshToken(serverId, record.accessToken, assertWanted)).accessToken
    } catch (error) {
      assertWanted()
      log(`refresh-on-read failed for ${serverId}: ${describeFailure(error)}`)
      if (startedBy === 'user' || error instanceof AuthRefusedError) return null
      // The network may only be on its way. Without a token the MCP server would ask for the user, and nothing would try again.
      const { status } = classifyMcpError(error)
      mcpServerStatuses.updateMcpStatus(serverId, { status: 'error', error: { ...status, isRetryable: true } })
      throw error
    }
  }

  /** Another process may have done it already; its token then serves here, too. */
  #refreshToken(serverId: string, usedToken: string, assertWanted: AssertWanted): Promise<McpTokens> {
    const { fetch, now } = this.#dependencies
    return this.#tokenFiles.withLock(serverId, async () => {
      assertWanted()
      const record = this.#tokenFiles.read(serverId)
      if (!record) throw new AuthRefusedError(`No token record for ${serverId}`)
      const { refreshToken, accessToken, expiresAt, authServer, resource } = record
      if (accessToken && accessToken !== usedToken && expiresAt > now()) return { ...record, accessToken }
      if (!refreshToken) throw new AuthRefusedError(`No refresh token for ${serverId}`)

      this.#announce(serverId, 'refreshing')
      const grant = { grant_type: 'refresh_token', refresh_token: refreshToken } as const
      const tokens = await requestTokens({ metadata: authServer, resource, client: record, grant }, fetch, now)
      assertWanted()
      const renewed = { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken }
      if (this.#tokenFiles.read(serverId)?.refreshToken !== refreshToken) throw new AbortedError()
      this.#tokenFiles.write({ ...record, ...renewed })
      return renewed
    })
  }

  /** Shortly before the token ends, but never so soon that a short-lived one is renewed without pause. */
  #scheduleRefresh(serverId: string, config: McpAddress, expiresAt: number) {
    const remaining = expiresAt - this.#dependencies.now()
    const delay = Math.max(remaining - REFRESH_BEFORE_EXPIRY_MS, remaining / 2, MIN_REFRESH_DELAY_MS)
    this.#setTimer(serverId, this.#dependencies.now() + delay, () => this.#refreshAndReconnect(serverId, config))
  }

  #setTimer(serverId: string, dueAt: number, run: () => void) {
    this.#stopTimer(serverId)
    const wait = Math.min(dueAt - this.#dependencies.now(), MAX_TIMER_MS)
    const timer = setTimeout(() => {
      if (dueAt > this.#dependencies.now()) this.#setTimer(serverId, dueAt, run)
      else run()
    }, wait)
    this.#refreshTimers.set(serverId, timer)
  }

  #stopTimer(serverId: string) {
    clearTimeout(this.#refreshTimers.get(serverId))
    this.#refreshTimers.delete(serverId)
  }

  async #refreshAndReconnect(serverId: string, config: McpAddress) {
    const { mcpClient, now, log } = this.#dependencies
    const assertWanted = this.#beginWork(serverId)
    try {
      const { accessToken, expiresAt } = await this.#refreshToken(serverId, config.authToken!, assertWanted)
      await mcpClient.whenIdle(serverId) // or calls under way would be done and yet reported as failed
      assertWanted()
      const renewed = { ...config, authToken: accessToken }
      await mcpClient.disconnect(serverId)
      await this.#connect(serverId, renewed, assertWanted)
      this.#scheduleRefresh(serverId, renewed, expiresAt)
      this.#announce(serverId, 'complete')
    } catch (error) {
      if (error instanceof AbortedError) return
      const message = describeFailure(error)
      log(`scheduled refresh failed for ${serverId}: ${message}`)
      if (!(error instanceof AuthRefusedError) && !isMcpAuthRejection(error)) {
        return this.#setTimer(serverId, now() + RETRY_REFRESH_MS, () => this.#refreshAndReconnect(serverId, config))
      }
      await mcpClient.disconnect(serverId)
      this.cancelRefreshTimer(serverId)
      this.#requireSignIn(serverId, message)
    }
  }

  /** The pages offer to connect the server again until it is signed in to. */
  #requireSignIn(serverId: string, reason?: string) {
    this.#dependencies.mcpServerStatuses.updateMcpStatus(serverId, { status: 'error', error: SIGN_IN_REQUIRED })
    this.#announce(serverId, 'required', reason)
  }

  #announce(serverId: string, phase: McpAuthEvent['phase'], error?: string) {
    this.#dependencies.broadcastAuthEvent({ serverId, phase, ...(error && { error }) })
  }
}

/** Whether the server wants another token than it got, or any at all. */
function isMcpAuthRejection(error: unknown): boolean {
  return (
    classifyMcpError(error).status.code === 'auth-required' ||
    /http 401|unauthorized|invalid_token/i.test(errorMessage(error))
  )
}

/** The service's own page after the sign-in, where it has one. */
function replyWith(successRedirectUrl: string | null | undefined): BrowserReply {
  const location = URL.parse(successRedirectUrl ?? '')
  if (location?.protocol !== 'https:') return linkReply('Connected', 'Authorization received.')
  return (response) =>
    void response.writeHead(302, { location: location.href, 'cache-control': 'no-store', connection: 'close' }).end()
}
