/**
 * Signs in the Gemini CLI of this computer: the tokens go into the CLI's own files, and it then works as the signed-in
 * Google user.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../../window-bridge/shapes.ts'
import { readJsonFile } from '../../../files/read-json-file.ts'
import { setJsonMember } from '../../../files/set-json-member.ts'
import { writeFileAtomically } from '../../../files/write-file-atomically.ts'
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

/**
 * The user info scopes let `#signIn` ask for the email with the same access token.
 */
const GEMINI_OAUTH_SCOPES = ['https://www.googleapis.com/auth/cloud-platform', ...USERINFO_SCOPES]

type Dependencies = {
  homeFolder: string
  environment: NodeJS.ProcessEnv
  fetch: typeof globalThis.fetch
  now: () => number
}

export class GeminiCliSignIn {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** `email` is absent when Google did not tell it. */
  async signInGeminiCli(options: BrowserFlowOptions): Promise<BrowserFlowResult<{ email?: string }>> {
    // Without a client the flow never begins: no listener opens and no browser is sent anywhere.
    const client = this.#getClient()
    if (!client) return { success: false, error: NOT_CONFIGURED }
    return runBrowserFlow(
      {
        replies: REPLIES,
        errors: ERRORS,
        buildAddress: (redirectUri, state) => buildGoogleAuthUrl(client, GEMINI_OAUTH_SCOPES, redirectUri, state),
        // The value is awaited before the reply goes out, so the browser reads that Gemini is
        // connected only once the files are written. A throw in `#signIn` makes the flow show the
        // failed page and answer `success: false`.
        complete: async (code, redirectUri) => ({
          reply: pageReply('<h1>Gemini is connected to Tarvio</h1><p>You can close this window.</p>'),
          value: await this.#signIn(client, code, redirectUri),
        }),
      },
      options,
    )
  }

  /**
   * Looks only for the file; whether its tokens still work is not checked.
   */
  hasGeminiCliCredentials(): boolean {
    return existsSync(this.#locate('oauth_creds.json'))
  }

  /** Throws when the CLI's settings cannot be read or written. */
  selectGeminiOAuthPersonal(): void {
    setJsonMember(this.#locate('settings.json'), ['security', 'auth', 'selectedType'], 'oauth-personal')
  }

  /**
   * The order matters: a failed exchange throws before any file is touched, and the tokens are
   * stored before the email is asked for. The email is a mere extra, since `fetchGoogleUserInfo`
   * answers an empty record on failure, and the sign-in then succeeds without it.
   */
  async #signIn(client: GoogleClient, code: string, redirectUri: string): Promise<{ email?: string }> {
    const { fetch } = this.#dependencies
    const tokens = await exchangeGoogleAuthCode(client, code, redirectUri, fetch)
    this.#saveGeminiOAuthCreds(tokens)
    this.selectGeminiOAuthPersonal()
    const { email } = await fetchGoogleUserInfo(tokens.access_token, fetch)
    if (typeof email !== 'string' || !email) return {}
    this.#recordGeminiActiveAccount(email)
    return { email }
  }

  /**
   * `expires_in` is a span in seconds that means nothing once stored, so it is taken out and saved
   * as a point in time instead.
   */
  #saveGeminiOAuthCreds({ expires_in, ...tokens }: Record<string, unknown>) {
    const path = this.#locate('oauth_creds.json')
    const credentials = { ...tokens }
    // Google gives a refresh token only now and then, and the earlier one stays good.
    credentials.refresh_token ??= readRecord(path).refresh_token
    // With `now()` at 1,000,000 and `expires_in` at 3599, `expiry_date` becomes 4,599,000, in
    // milliseconds. An `expiry_date` that came with the tokens is kept.
    if (typeof expires_in === 'number') credentials.expiry_date ??= this.#dependencies.now() + expires_in * 1_000
    // The folder may not exist yet on a computer where the CLI never ran. Folder and file are for
    // the owner alone, as the file holds tokens; the mode has no effect on a folder that already
    // exists.
    mkdirSync(this.#locate(), { recursive: true, mode: 0o700 })
    writeFileAtomically(path, JSON.stringify(credentials, null, 2), 0o600)
  }

  #recordGeminiActiveAccount(email: string) {
    const path = this.#locate('google_accounts.json')
    const { old } = readRecord(path)
    // Keeps the list free of the account that becomes active and of anything but strings: `["a",
    // "b", 5]` turns into `["a"]` when `b` signs in. A missing or malformed list becomes an empty
    // one.
    const others = Array.isArray(old) ? old.filter((other) => typeof other === 'string' && other !== email) : []
    setJsonMember(path, ['active'], email)
    setJsonMember(path, ['old'], others)
  }

  /** Of this build: its tokens have to be such that the CLI accepts them. */
  #getClient(): GoogleClient | null {
    const { TARVIO_GEMINI_CLIENT_ID: clientId, TARVIO_GEMINI_CLIENT_SECRET: clientSecret } =
      this.#dependencies.environment
    // Both are required, and an empty variable counts as a missing one.
    return clientId && clientSecret ? { clientId, clientSecret } : null
  }

  /**
   * Called without a name, it answers the folder itself.
   */
  #locate(...name: string[]) {
    return join(this.#dependencies.homeFolder, '.gemini', ...name)
  }
}

/**
 * Falls back to an empty record, so callers can read a member without checking whether the file
 * was there or held an object.
 */
function readRecord(path: string): Record<string, unknown> {
  const file = readJsonFile(path)
  return file.ok && isRecord(file.value) ? file.value : {}
}

const NOT_CONFIGURED =
  'Sign in once in the Gemini CLI itself, then try again here. Tarvio can do it for you only with a Google client of its own: this build has no TARVIO_GEMINI_CLIENT_ID and TARVIO_GEMINI_CLIENT_SECRET.'
/**
 * The cancelled and failed pages leave out the error they are handed; its text reaches the app
 * through the flow's result instead.
 */
const REPLIES = {
  cancelled: () => pageReply('<h1>Gemini sign-in was cancelled</h1><p>You can close this window.</p>'),
  stateMismatch: textReply(400, 'State mismatch. Please retry Gemini sign-in from Tarvio.'),
  noCode: textReply(400, 'No authorization code received. Please retry Gemini sign-in from Tarvio.'),
  failed: () => pageReply('<h1>Gemini sign-in failed</h1><p>You can close this window and retry from Tarvio.</p>'),
}
const ERRORS = {
  noListener: 'Could not start Gemini OAuth callback server',
  timedOut: 'Gemini sign-in timed out',
  stateMismatch: 'OAuth state mismatch',
}
