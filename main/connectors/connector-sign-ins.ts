/** Connects a service: the user signs in to it in the browser, which then comes back to this computer with a code. */
import type { AppWindow } from '../../desktop/desktop-shell.ts'
import { type ConnectorDefinition, findConnector } from '../../window-bridge/connector-catalog.ts'
import type { ConnectorOAuthResult } from '../../window-bridge/connectors.ts'
import { errorMessage } from '../../window-bridge/result.ts'
import { pushToWindow } from '../app/page-pushes.ts'
import { LINK_REPLIES, linkReply, runBrowserFlow } from '../app/sign-in/browser-flow.ts'
import { outsideAddress } from '../outside-address.ts'
import type { ConnectorManager } from './connector-manager.ts'
import type { ConnectorOAuthClient } from './connector-oauth-clients.ts'
import { CONNECTOR_PROVIDERS } from './connector-providers.ts'
import { exchangeCode } from './token-requests.ts'

/** With this port and path the browser comes back; the providers know the address and take no other. */
export const CONNECTOR_CALLBACK_PORT = 8587
const CALLBACK_PATH = '/callback'
const TIMEOUT_MS = 300_000
const TIMED_OUT = 'OAuth timed out after 5 minutes'

type Dependencies = {
  connectorManager: Pick<ConnectorManager, 'oauthClients' | 'saveTokens'>
  /** Answers false for an address that no browser got. */
  openInBrowser: (address: string) => Promise<boolean>
  callbackPort: number
  fetch: typeof globalThis.fetch
  /** Once the tokens of a service are stored. */
  connected: (connectorId: string) => void
  log: (message: string) => void
}

type SignIn = {
  window: AppWindow
  connector: ConnectorDefinition
  client: ConnectorOAuthClient
  abort: AbortController
}

export class ConnectorSignIns {
  readonly #dependencies: Dependencies
  /** The latest of each service. One that is no longer here has nothing more to tell or to store. */
  readonly #signIns = new Map<string, SignIn>()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Answers whether the sign-in has begun; how it ends is pushed to the window. */
  startConnectorOAuth(window: AppWindow, connectorId: string): boolean {
    const connector = findConnector(connectorId)
    if (!connector) throw new Error(`Unknown connector: ${connectorId}`)
    const client = this.#dependencies.connectorManager.oauthClients.getConnectorOAuthClient(connectorId)
    if (!client) {
      const error = `No credentials for ${connector.name}. Set the matching connector client ID and secret in .env.`
      pushToWindow(window, 'tarvio:connector-oauth-result', connectorId, { success: false, error })
      return false
    }
    for (const earlier of this.#signIns.values()) earlier.abort.abort() // only one can listen
    const signIn = { window, connector, client, abort: new AbortController() }
    this.#signIns.set(connectorId, signIn)
    void this.#run(signIn)
    return true
  }

  /** At an account switch: what is still under way belongs to the account that leaves. */
  close(): void {
    for (const { abort } of this.#signIns.values()) abort.abort()
    this.#signIns.clear()
  }

  async #run(signIn: SignIn) {
    const { connector, client, abort } = signIn
    const { openInBrowser, callbackPort, log } = this.#dependencies
    const timeout = setTimeout(() => this.#finish(signIn, { success: false, error: TIMED_OUT }), TIMEOUT_MS).unref()
    const result = await runBrowserFlow(
      {
        callback: { host: 'localhost', port: callbackPort, path: CALLBACK_PATH },
        replies: LINK_REPLIES,
        errors: {
          noListener: 'OAuth server: no port',
          timedOut: TIMED_OUT,
          stateMismatch: 'State mismatch',
          listening: (reason) => `OAuth server: ${reason}`,
        },
        buildAddress: (redirectUri, state) => buildSignInAddress(connector, client, redirectUri, state),
        complete: async (code, redirectUri) => {
          clearTimeout(timeout)
          await this.#connect(signIn, code, redirectUri)
          return { reply: linkReply(`Connected to ${connector.name}`, 'Your account is now linked.'), value: {} }
        },
      },
      {
        signal: abort.signal,
        timeoutMs: TIMEOUT_MS,
        async openExternal(address) {
          log(`Opening connector OAuth for ${connector.id}`)
          if (!(await openInBrowser(address))) throw new Error('Failed to open browser for OAuth')
          log('Browser opened successfully')
        },
      },
    )
    // The sign-in to another service has taken the port. This one is told of its end when its own time is over.
    if (abort.signal.aborted) return
    clearTimeout(timeout)
    if (!result.success) this.#finish(signIn, result)
  }

  /** Throws what the browser then shows. */
  async #connect(signIn: SignIn, code: string, redirectUri: string) {
    const { connectorManager, fetch, connected } = this.#dependencies
    const { connector, client } = signIn
    try {
      const tokens = await exchangeCode({ ...connector, client, code, redirectUri }, fetch)
      if (!tokens.ok) throw new Error(tokens.error)
      if (!this.#isWanted(signIn)) throw new Error('This sign-in has been replaced or called off.')
      const state = connectorManager.saveTokens(connector.id, tokens, client)
      this.#finish(signIn, { success: true, connector: state })
      connected(connector.id)
    } catch (error) {
      this.#finish(signIn, { success: false, error: errorMessage(error) })
      throw error
    }
  }

  #isWanted(signIn: SignIn) {
    return this.#signIns.get(signIn.connector.id) === signIn
  }

  /** Each sign-in tells one result. */
  #finish(signIn: SignIn, result: ConnectorOAuthResult) {
    if (!this.#isWanted(signIn)) return
    const { window, connector } = signIn
    this.#signIns.delete(connector.id)
    if (!window.gone) pushToWindow(window, 'tarvio:connector-oauth-result', connector.id, result)
  }
}

function buildSignInAddress(
  { provider, scopes }: ConnectorDefinition,
  { clientId }: ConnectorOAuthClient,
  redirectUri: string,
  state: string,
): string {
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    state,
    ...(scopes.length > 0 && (provider === 'slack' ? { user_scope: scopes.join(',') } : { scope: scopes.join(' ') })),
    ...(provider === 'google' && { access_type: 'offline', prompt: 'consent' }),
    ...(provider === 'notion' && { owner: 'user' }),
  })
  return `${outsideAddress(CONNECTOR_PROVIDERS[provider].oauthUrl)}?${query}`
}
