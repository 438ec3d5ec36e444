/** The app's own "Sign in with Google". It needs a Google client that the installation supplies, and is off without one. */
import { join } from 'node:path'
import type { TarvioAccount } from '../../../../window-bridge/account.ts'
import { isText, recordOf } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import type { SignedInProfile } from '../../accounts/tarvio-account.ts'
import { escapeHtml } from '../../browser-page.ts'
import {
  type BrowserFlowOptions,
  type BrowserFlowResult,
  pageReply,
  runBrowserFlow,
  textReply,
} from '../browser-flow.ts'
import {
  buildGoogleAuthUrl,
  exchangeGoogleAuthCode,
  fetchGoogleUserInfo,
  type GoogleClient,
  USERINFO_SCOPES,
} from './google-oauth.ts'

type Dependencies = {
  homeFolder: string
  environment: NodeJS.ProcessEnv
  fetch: typeof globalThis.fetch
  /** Mounts the user's profile and saves the account there. */
  openAccount: (userId: string, profile: SignedInProfile) => Promise<TarvioAccount>
}

/**
 * Lends the shared browser flow what is particular to Google: the address to open, the work to do
 * once a code has come back, and the texts for each outcome. The object keeps no state between
 * sign-ins.
 */
export class TarvioGoogleSignIn {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  isGoogleSignInConfigured(): boolean {
    return this.#getGoogleSignInClient() !== null
  }

  async signInToTarvioWithGoogle(options: BrowserFlowOptions): Promise<BrowserFlowResult<{ account: TarvioAccount }>> {
    const client = this.#getGoogleSignInClient()
    // Answered before the flow starts, so no browser opens for a sign-in that could not be
    // finished.
    if (!client) return { success: false, error: NOT_CONFIGURED }
    return runBrowserFlow(
      {
        replies: REPLIES,
        errors: ERRORS,
        buildAddress: (redirectUri, state) => buildGoogleAuthUrl(client, USERINFO_SCOPES, redirectUri, state),
        // Uses the client found above and does not look it up again, so the code is redeemed by
        // the client that asked for it even if the configuration changes while the user is in the
        // browser.
        complete: async (code, redirectUri) => {
          const account = await this.#openGoogleAccount(client, code, redirectUri)
          // The name comes from the user's Google profile and lands in HTML, hence the escaping:
          // `<Ada>` is shown as `&lt;Ada&gt;`. A missing or empty name gives a plain "Welcome."
          const welcome = account.givenName ? `Welcome, ${escapeHtml(account.givenName)}.` : 'Welcome.'
          const page = `<h1>You're signed in to Tarvio</h1><p>${welcome} You can close this window.</p>`
          return { reply: pageReply(page), value: { account } }
        },
      },
      options,
    )
  }

  /**
   * Exchanges the code, asks who the user is, and opens the account last, so a failure in an
   * earlier step opens none. OAuth wants the same redirect address here as in the first request.
   */
  async #openGoogleAccount(client: GoogleClient, code: string, redirectUri: string): Promise<TarvioAccount> {
    const { fetch, openAccount } = this.#dependencies
    const { access_token } = await exchangeGoogleAuthCode(client, code, redirectUri, fetch)
    const { id, email, name, given_name, picture } = await fetchGoogleUserInfo(access_token, fetch)
    if (typeof email !== 'string' || !email.trim()) throw new Error('Google did not return an email address')
    // The prefix marks the id as Google's: id 42 becomes `google_42`. Without an id the email
    // takes its place, one more reason for the check above.
    return openAccount(`google_${id ?? email}`, { email, name, givenName: given_name, pictureUrl: picture })
  }

  /** Looked up at each use, so that a client that was just configured works at once. */
  #getGoogleSignInClient(): GoogleClient | null {
    const { environment, homeFolder } = this.#dependencies
    const { TARVIO_GOOGLE_CLIENT_ID: clientId, TARVIO_GOOGLE_CLIENT_SECRET: clientSecret } = environment
    // The pair is taken whole from one source. If either variable is missing or empty, both values
    // come from the file, and an id is never combined with a secret from elsewhere.
    if (clientId && clientSecret) return { clientId, clientSecret }
    const file = readJsonFile(join(homeFolder, '.tarvio', 'oauth-config.json'))
    // The shape check comes first, so that the fields can be read; the two tests after it turn
    // away empty strings.
    return file.ok && isGoogleClient(file.value) && file.value.clientId && file.value.clientSecret ? file.value : null
  }
}

const isGoogleClient = recordOf<GoogleClient>({ clientId: isText, clientSecret: isText })

/**
 * Names the variables and the file that `#getGoogleSignInClient` looks in, so the two have to
 * change together.
 */
const NOT_CONFIGURED =
  'Tarvio sign-in is not configured on this build. Set TARVIO_GOOGLE_CLIENT_ID and TARVIO_GOOGLE_CLIENT_SECRET, or create ~/.tarvio/oauth-config.json with { "clientId": "...", "clientSecret": "..." } from your Tarvio Google Cloud project. We will not borrow another product\'s OAuth client.'
/**
 * What the browser shows, whereas `ERRORS` is what the caller gets. The texts sent with status 400
 * are built once, the two pages at each call.
 */
const REPLIES = {
  cancelled: () => pageReply('<h1>Tarvio sign-in cancelled</h1><p>You can close this window.</p>'),
  stateMismatch: textReply(400, 'State mismatch. Please retry sign-in from Tarvio.'),
  noCode: textReply(400, 'No authorization code received. Please retry sign-in from Tarvio.'),
  failed: () => pageReply('<h1>Tarvio sign-in failed</h1><p>You can close this window and retry from Tarvio.</p>'),
}
const ERRORS = {
  noListener: 'Could not start Tarvio OAuth callback server',
  timedOut: 'Tarvio sign-in timed out',
  stateMismatch: 'OAuth state mismatch',
}
